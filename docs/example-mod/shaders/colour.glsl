vec3 Tinted(vec3 colour, vec3 light, float amount)
{
  return mix(colour, colour * light, amount);
}
