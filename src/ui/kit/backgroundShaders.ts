// Faint waves that roll across a dark plane, seen from above at an angle.

export const BACKGROUND_VERTEX_SHADER = `
attribute vec2 position;

void main() {
  gl_Position = vec4(position, 0.0, 1.0);
}
`;

/**
 * For each pixel, sends a ray from the camera and walks along it by the height above the surface,
 * for at most 32 steps, until it is within 0.01 or has gone beyond 20. The slope there, measured
 * over 0.01 along each axis, sets how much light is added to the background. Both screen axes are
 * divided by the height, so nothing is stretched: at 1600 by 800, x runs from -1 to 1 and y from
 * -0.5 to 0.5. iResolution must therefore count drawing buffer pixels, as gl_FragCoord does. The
 * uniforms are looked up by name, so renaming one here means renaming it there.
 */
export const BACKGROUND_FRAGMENT_SHADER = `
precision highp float;

uniform vec2 iResolution;
uniform float iTime;

const vec3 CAMERA = vec3(-10.0, 2.5, 20.0);
const vec3 TARGET = vec3(-1.0, -10.0, 2.0);
const float ZOOM = 1.4;
const vec3 LIGHT = vec3(0.1, 1.0, -3.0);
const vec3 BACKGROUND = vec3(0.047, 0.047, 0.055);
const vec3 CREAM = vec3(0.98, 0.98, 0.95);
const vec3 GREEN = vec3(0.39, 0.78, 0.23);

// How far a point is above the surface; only a strip of the plane has waves.
float surface(vec3 p) {
  if (p.z <= 8.0 || p.z >= 20.0) return p.y;
  float s = 0.3 * iTime;
  float height = 0.5 * sin(0.5 * s + 2.0 * p.x) + 0.5;
  return p.y - sin(p.x + s) * sin(p.z + s) * height;
}

vec3 march(vec3 direction) {
  float travelled = 0.0;
  for (int i = 0; i < 32; i++) {
    float distance = surface(CAMERA + direction * travelled);
    travelled += distance;
    if (travelled > 20.0 || distance < 0.01) break;
  }
  return CAMERA + direction * travelled;
}

vec3 normalAt(vec3 p) {
  vec2 e = vec2(0.01, 0.0);
  return normalize(surface(p) - vec3(surface(p - e.xyy), surface(p - e.yxy), surface(p - e.yyx)));
}

void main() {
  vec2 screen = (gl_FragCoord.xy - 0.5 * iResolution) / iResolution.y;
  screen.y = -screen.y;

  vec3 forward = normalize(TARGET - CAMERA);
  vec3 right = normalize(cross(vec3(0.0, 1.0, 0.0), forward));
  vec3 up = normalize(cross(forward, right));
  vec3 point = march(normalize(forward + (right * screen.x + up * screen.y) / ZOOM));

  vec3 toLight = LIGHT - point;
  float diffuse = clamp(dot(normalAt(point), normalize(toLight)), 0.0, 1.0);
  diffuse *= 1.0 - clamp(0.5 * exp(-length(toLight) / 5.0), 0.0, 1.0);

  gl_FragColor = vec4(BACKGROUND + 0.12 * diffuse * mix(CREAM, GREEN, 0.15), 1.0);
}
`;
