// The default pass: it resamples the picture and fits its colours to the display. With a user's
// shader it runs before that one.

// From the primaries of BT.601 to those of BT.709, in linear light. Written row by row, so the
// colour multiplies from the left.
const mat3 FROM_525_LINES = mat3(
   0.939542,  0.050181, 0.010277,
   0.017772,  0.965793, 0.016435,
  -0.001622, -0.004370, 1.005991);
const mat3 FROM_625_LINES = mat3(
   1.044043, -0.044043, 0.0,
   0.0,       1.0,      0.0,
   0.0,       0.011793, 0.988207);

float CatmullRom(float x)
{
  if (x < 1.0)
    return (1.5 * x - 2.5) * x * x + 1.0;
  return x < 2.0 ? ((-0.5 * x + 2.5) * x - 4.0) * x + 2.0 : 0.0;
}

// Along one axis: the weight of a texel, for a pixel that is `span` texels wide. A pixel that is
// wider than a texel takes the average of what it covers.
float Weight(int texel, float centre, float span)
{
  float begin = float(texel);
  if (span <= 1.0)
    return CatmullRom(abs(begin + 0.5 - centre));
  return max(min(begin + 1.0, centre + span / 2.0) - max(begin, centre - span / 2.0), 0.0);
}

// How far from a pixel's centre the last texel with a weight begins or ends.
float Reach(float span)
{
  return span <= 1.0 ? 1.5 : span / 2.0;
}

float4 Resample()
{
  float2 centre = GetCoordinates() * GetResolution();
  // The window's resolution would not tell: stereo halves it, and a crop reaches beyond the screen.
  float2 span = abs(float2(dFdx(centre.x), dFdy(centre.y)));
  float2 reach = float2(Reach(span.x), Reach(span.y));
  int2 first = int2(floor(centre - reach));
  int2 last = int2(floor(centre + reach));

  int2 lowest = int2(round(src_rect.xy * GetResolution()));
  int2 highest = int2(round((src_rect.xy + src_rect.zw) * GetResolution())) - 1;
  int layer = min(int(round(GetLayer())), textureSize(samp1, 0).z - 1);

  float4 sum = float4(0.0, 0.0, 0.0, 0.0);
  float total = 0.0;
  for (int y = first.y; y <= last.y; y++)
  {
    float row_weight = Weight(y, centre.y, span.y);
    for (int x = first.x; x <= last.x; x++)
    {
      float weight = row_weight * Weight(x, centre.x, span.x);
      sum += weight * texelFetch(samp1, int3(clamp(int2(x, y), lowest, highest), layer), 0);
      total += weight;
    }
  }
  return clamp(sum / total, 0.0, 1.0);
}

float3 Power(float3 colour, float exponent)
{
  return pow(clamp(colour, 0.0, 1.0), float3(exponent, exponent, exponent));
}

float3 EncodeAsSRGB(float3 light)
{
  return mix(12.92 * max(light, 0.0), 1.055 * Power(light, 1.0 / 2.4) - 0.055,
             step(0.0031308, light));
}

float3 FitToDisplay(float3 colour)
{
  float3 light = Power(colour, game_gamma);
  if (OptionEnabled(correct_color_space))
    light = light * (game_color_space == 0 ? FROM_525_LINES : FROM_625_LINES);

  if (OptionEnabled(linear_space_output))
    return light * (hdr_paper_white_nits / hdr_sdr_white_nits);
  if (OptionDisabled(correct_gamma))
    return Power(light, 1.0 / game_gamma);
  if (OptionEnabled(sdr_display_gamma_sRGB))
    return EncodeAsSRGB(light);
  return Power(light, 1.0 / sdr_display_custom_gamma);
}

void main()
{
  float4 colour = resampling_method > 0 ? Resample() : Sample();
  if (OptionEnabled(correct_color_space) || OptionEnabled(correct_gamma) ||
      OptionEnabled(linear_space_output))
  {
    colour.rgb = FitToDisplay(colour.rgb);
  }
  SetOutput(colour);
}
