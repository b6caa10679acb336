void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output)
{
  pelorin_process_emulated_fragment(frag_input, frag_output);
  frag_output.main.rgb *= brightness;
}
