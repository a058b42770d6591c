/**
 * Draws the animated glow around and behind a host element as two WebGL shaders: the first passes
 * positions through, the second colours each pixel. Pixels more than 12 units outside the host's
 * rounded box stay transparent. Tint and glyph rain are gathered into one colour and opacity,
 * which nine bisection steps then lower until the text's contrast is at least 4.5; if no tested
 * opacity passes, the fill vanishes. Border line and outer glow are composited afterwards, so that
 * limit doesn't cover them. The output has premultiplied alpha, which blending must expect. Glyphs
 * fall in every second column and fade out within 7 rows of an 18-row period.
 */
export const VERTEX_SHADER = `attribute vec2 a;
void main() { gl_Position = vec4(a, 0.0, 1.0); }`

/**
 * Layers of a pixel, from the bottom: a slowly changing tint in the brand colours, falling glyphs, a line along the border and a
 * glow around it. The text above keeps its contrast.
 */
export const GLYPH_RAIN_SHADER = `precision highp float;
uniform vec2 u_res, u_off, u_box;
uniform float u_r, u_bw, u_t, u_seed, u_dpr, u_light;
uniform vec3 C_O, C_A, C_R, C_V, C_W, C_E, u_text, u_ground;

float hash2(vec2 p) {
  vec3 k = fract(p.xyx * 0.1031);
  k += dot(k, k.yzx + 33.33);
  return fract((k.x + k.y) * k.z);
}
float cornerValue(vec2 p) { return fract(sin(dot(p, vec2(127.1, 311.7))) * 43758.5453); }
float valueNoise(vec2 p) {
  vec2 i = floor(p), w = fract(p);
  w = w * w * (3.0 - 2.0 * w);
  float top = mix(cornerValue(i), cornerValue(i + vec2(1.0, 0.0)), w.x);
  float bottom = mix(cornerValue(i + vec2(0.0, 1.0)), cornerValue(i + vec2(1.0)), w.x);
  return mix(top, bottom, w.y);
}
float fbm(vec2 p) {
  float sum = 0.0, weight = 0.5;
  for (int i = 0; i < 4; i++) {
    sum += weight * valueNoise(p);
    p = p * 2.03 + vec2(17.3, 9.1);
    weight *= 0.5;
  }
  return sum;
}
vec3 palette(float x) {
  float s = 5.0 * fract(x);
  vec3 violet = mix(C_R, C_V, 0.65);
  if (s < 1.0) return mix(C_O, C_A, smoothstep(0.0, 1.0, s));
  if (s < 2.0) return mix(C_A, C_O, smoothstep(1.0, 2.0, s));
  if (s < 3.0) return mix(C_O, C_R, smoothstep(2.0, 3.0, s));
  if (s < 3.6) return mix(C_R, violet, smoothstep(3.0, 3.6, s));
  return mix(violet, C_O, smoothstep(3.6, 5.0, s));
}

float distanceToHost(vec2 p) {
  vec2 q = abs(p) - u_box + u_r;
  return length(max(q, 0.0)) + min(max(q.x, q.y), 0.0) - u_r;
}

// Each glyph has 3 by 5 pixels, one bit for each, from the top left.
float glyphBits(float glyph) {
  if (glyph < 1.0) return 5393.0;
  if (glyph < 2.0) return 28672.0;
  if (glyph < 3.0) return 17492.0;
  if (glyph < 4.0) return 4772.0;
  if (glyph < 5.0) return 18569.0;
  if (glyph < 6.0) return 9362.0;
  if (glyph < 7.0) return 42.0;
  if (glyph < 8.0) return 448.0;
  if (glyph < 9.0) return 8192.0;
  return 1040.0;
}
float isLit(float glyph, vec2 pixel) {
  if (pixel.x < 0.0 || pixel.x > 2.0 || pixel.y < 0.0 || pixel.y > 4.0) return 0.0;
  return mod(floor(glyphBits(glyph) * exp2(-(pixel.y * 3.0 + pixel.x)) + 0.0001), 2.0);
}

float luminance(vec3 c) {
  vec3 high = pow((c + 0.055) / 1.055, vec3(2.4));
  return dot(mix(high, c / 12.92, step(c, vec3(0.04045))), vec3(0.2126, 0.7152, 0.0722));
}
float contrast(float a, float b) { return (max(a, b) + 0.05) / (min(a, b) + 0.05); }
vec4 over(vec4 above, vec4 below) { return above + below * (1.0 - above.a); }
void addLayer(inout vec3 color, inout float alpha, vec3 layer, float amount) {
  color = mix(color, layer, amount / max(alpha + amount, 0.0001));
  alpha += amount;
}

void main() {
  gl_FragColor = vec4(0.0);
  vec2 at = gl_FragCoord.xy / u_dpr;
  vec2 p = vec2(at.x - u_res.x * 0.5, u_res.y * 0.5 - at.y) - u_off;
  float d = distanceToHost(p);
  if (d > 12.0) return;
  float dd = d + u_bw * 0.5;

  float period = 18.0, tail = 6.0;
  vec2 focus = 0.3 * u_box;

  // The tint. Dithering by half a colour step hides its bands.
  float turn = 0.08 * sin(0.04 * u_t + u_seed);
  vec2 q = mat2(cos(turn), sin(turn), -sin(turn), cos(turn)) * p;
  float n = fbm(q / 210.0 + vec2(0.011, -0.007) * u_t + u_seed);
  float along = dot(q, vec2(0.55, 0.83)) / (2.6 * length(u_box) + 90.0);
  vec3 tint = palette(along + 0.3 * n + 0.005 * u_t + 0.07 * u_seed);
  float dither = (hash2(floor(gl_FragCoord.xy) * 0.73 + 11.0) - 0.5) / 255.0;
  vec3 color = tint;
  float alpha = max(0.03 + 0.05 * n + dither, 0.0);

  // The glyphs' grid begins at the host's corner, and is aligned to device pixels.
  vec2 pixel = vec2(floor(gl_FragCoord.x), floor(u_res.y * u_dpr + 0.5) - 1.0 - floor(gl_FragCoord.y));
  vec2 origin = floor((u_res * 0.5 + u_off - u_box) * u_dpr + 0.5);
  vec2 cell = max(floor(vec2(10.0, 14.0) * u_dpr + 0.5), 1.0);
  float dotSize = max(floor(2.0 * u_dpr + 0.5), 1.0);
  vec2 inset = floor((cell - vec2(3.0, 5.0) * dotSize) * 0.5);
  vec2 place = floor((pixel - origin + 0.5) / cell);
  vec2 glyphPixel = floor((pixel - origin - place * cell - inset + 0.5) / dotSize);
  vec2 toHost = u_res * 0.5 + u_off;
  vec2 centre = (origin + (place + 0.5) * cell) / u_dpr - toHost;
  vec2 boxStart = (origin + place * cell + inset) / u_dpr - toHost;
  vec2 boxEnd = boxStart + vec2(3.0, 5.0) * dotSize / u_dpr;
  float nearest = max(
    max(distanceToHost(boxStart), distanceToHost(boxEnd)),
    max(distanceToHost(vec2(boxStart.x, boxEnd.y)), distanceToHost(vec2(boxEnd.x, boxStart.y))));

  float head = 0.0, body = 0.0, glyph = 0.0;
  if (mod(place.x, 2.0) < 0.5 && nearest <= -(u_bw + 1.0)) {
    float speed = 1.6 + 0.4 * floor(hash2(vec2(place.x, u_seed + 2.0)) * 3.0);
    float nearFocus = (centre.x - focus.x) / 70.0;
    float density = 0.3 + 0.35 * exp(-nearFocus * nearFocus);
    float v = u_t * speed + hash2(vec2(place.x, u_seed)) * period - 1.0 - place.y;
    float drop = floor(v / period), u = v - drop * period;
    if (hash2(vec2(place.x * 1.7 + drop * 3.1, u_seed + 5.0)) <= density) {
      float fade = max(1.0 - (u - 1.0) / tail, 0.0);
      head = u < 1.0 ? smoothstep(0.0, 1.0, u) : 1.0 - smoothstep(1.0, 2.0, u);
      body = u < 1.0 ? smoothstep(0.0, 1.0, u) : fade * fade;
    }
    glyph = floor(hash2(vec2(place.x * 1.31 + drop * 7.7, place.y * 0.77 + u_seed)) * 10.0);
  }

  float rain = isLit(glyph, glyphPixel);
  vec2 away = centre - focus;
  float drops = rain * (0.15 * body + 0.1 * head) * (1.0 + 0.6 * exp(-dot(away, away) / 6000.0));
  addLayer(color, alpha, mix(mix(C_E, C_O, 0.5), C_A, head), drops);

  // The highest opacity at which the text above keeps a contrast of 4.5.
  float textLight = luminance(u_text);
  float brightest = max(0.034 + 0.012 * rain * head, luminance(u_ground));
  float least = 0.0, most = clamp(alpha, 0.0, u_light > 0.5 ? 0.065 : 1.0);
  for (int i = 0; i < 9; i++) {
    float m = (least + most) * 0.5;
    float ground = luminance(mix(u_ground, color, m));
    bool isReadable = contrast(ground, textLight) >= 4.5 && (u_light > 0.5 || ground <= brightest);
    if (isReadable) least = m; else most = m;
  }
  float inside = 1.0 - smoothstep(-0.5, 0.5, d);
  vec4 result = vec4(color * least, least) * inside;

  float ringStrength = u_light > 0.5 ? 0.45 : 1.0;
  vec3 ring = mix(tint, C_W, 0.12);
  float line = (0.28 + 0.25 * n) * ringStrength * exp(-dd * dd / max(0.35 * u_bw * u_bw, 0.35));
  result = over(vec4(ring * line, line), result);
  if (dd > 0.0) {
    float glow = 0.1 * (0.4 + n) * ringStrength * exp(-dd / 4.0);
    result = over(vec4(ring * glow, glow), result);
  }
  gl_FragColor = result;
}`
