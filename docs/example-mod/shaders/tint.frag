#include "colour.glsl"

void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output)
{
  pelorin_process_emulated_fragment(frag_input, frag_output);
  frag_output.main.rgb = Tinted(frag_output.main.rgb, tint, strength);

  // Four swatches of 32 x 32 pixels, near the top left corner.
  vec2 place = frag_input.tex0.xy * source_resolution.xy / (32.0 * float(efb_scale));
  vec4 swatches[4] = vec4[](texture(samp_paper, fract(place)),
                            texture(samp_layers, vec3(fract(place), 1.0)),
                            texture(samp_sky, vec3(0.0, 1.0, 0.0)),
                            texture(samp_stamp, fract(place)));  // magenta: the material has none
  if (int(place.y) == 1 && place.x >= 1.0 && place.x < 5.0)
    frag_output.main = swatches[int(place.x) - 1];
}
