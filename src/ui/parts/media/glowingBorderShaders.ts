/** One quad over the whole canvas. */
export const GLOW_VERTEX_SHADER = `#version 300 es
void main() {
  vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1);
  gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);
}`;

/** Lengths are in device pixels. "Lap" is a place on the edge: 0 to 1, clockwise from the middle of the top. */
export const GLOW_FRAGMENT_SHADER = `#version 300 es
precision highp float;

const int MAX_LAYERS = 4;
const float HALF_PI = 1.5707963;

uniform vec2 u_resolution;
uniform vec2 u_rectSize;
uniform float u_cornerRadius;
uniform float u_borderWidth;
uniform int u_layerCount;
uniform float u_masterOpacity;
uniform vec4 u_color1;
uniform vec4 u_color2;
uniform float u_coverage[MAX_LAYERS];
uniform vec4 u_glowSizes[MAX_LAYERS];
uniform float u_opacity[MAX_LAYERS];
uniform float u_layerProgress[MAX_LAYERS];

out vec4 color;

float distanceToEdge(vec2 point) {
  vec2 beyond = abs(point) - u_rectSize * 0.5 + u_cornerRadius;
  return length(max(beyond, 0.0)) + min(max(beyond.x, beyond.y), 0.0) - u_cornerRadius;
}

float lapAt(vec2 point) {
  vec2 straight = max(u_rectSize * 0.5 - u_cornerRadius, 0.0);
  float corner = u_cornerRadius * HALF_PI;
  float right = straight.x + corner;
  float bottom = right + 2.0 * straight.y + corner;
  float left = bottom + 2.0 * straight.x + corner;
  float top = left + 2.0 * straight.y + corner;
  float whole = top + straight.x;
  vec2 near = clamp(point, -straight, straight);
  vec2 out_ = point - near;

  float length_;
  if (abs(point.x) > straight.x && abs(point.y) > straight.y) {
    if (out_.x > 0.0 && out_.y < 0.0) length_ = straight.x + u_cornerRadius * atan(out_.x, -out_.y);
    else if (out_.x > 0.0) length_ = bottom - corner + u_cornerRadius * atan(out_.y, out_.x);
    else if (out_.y > 0.0) length_ = left - corner + u_cornerRadius * atan(-out_.x, out_.y);
    else length_ = top - corner + u_cornerRadius * atan(-out_.y, -out_.x);
  } else if (abs(point.x) / u_rectSize.x > abs(point.y) / u_rectSize.y) {
    length_ = point.x > 0.0 ? right + near.y + straight.y : left + straight.y - near.y;
  } else if (point.y > 0.0) {
    length_ = bottom + straight.x - near.x;
  } else {
    length_ = near.x >= 0.0 ? near.x : whole + near.x;
  }
  return length_ / whole;
}

vec4 gradientAt(float lap) {
  return mix(u_color1, u_color2, 1.0 - abs(lap * 2.0 - 1.0));
}

float glowSizeAt(vec4 sizes, float lap) {
  float place = lap * 4.0;
  int from = int(place) % 4;
  return mix(sizes[from], sizes[(from + 1) % 4], smoothstep(0.0, 1.0, fract(place)));
}

/** A layer that does not reach all around fades out at both ends of its part. */
float windowAt(float coverage, float lap) {
  if (coverage >= 1.0) return 1.0;
  return 1.0 - smoothstep(0.9, 1.0, abs(lap - 0.5) / (coverage * 0.5));
}

void main() {
  vec2 point = gl_FragCoord.xy - u_resolution * 0.5;
  point.y = -point.y;
  float edge = distanceToEdge(point);
  float lap = lapAt(point);

  vec4 sum = vec4(0.0);
  for (int layer = 0; layer < MAX_LAYERS; layer++) {
    if (layer >= u_layerCount) break;
    float place = fract(lap - u_layerProgress[layer] + 1.0);
    vec4 sizes = u_glowSizes[layer];
    float size = glowSizeAt(sizes, place);
    float spread = max(0.33 * size, 0.5);
    float strength = exp(-edge * edge / (2.0 * spread * spread)) * size / max(sizes[1], 1.0);
    sum += gradientAt(place) * strength * u_opacity[layer] * windowAt(u_coverage[layer], place);
  }
  float halfBorder = u_borderWidth * 0.5;
  sum += gradientAt(lap) * (1.0 - smoothstep(halfBorder, halfBorder + 1.0, abs(edge)));
  color = vec4(sum.rgb, clamp(sum.a, 0.0, 1.0) * u_masterOpacity);
}`;
