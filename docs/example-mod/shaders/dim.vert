void process_vertex(in PelorinVertexInput vertex_input, out PelorinVertexOutput vertex_output)
{
  pelorin_process_emulated_vertex(vertex_input, vertex_output);
}
