/*
 * Draws a glow around an element into a canvas with WebGL2. The constructor prepares the shader
 * program; `flash` then runs a chain of animation frames, each of which asks `glowOpacityAt` for
 * the strength, moves the lap on and redraws everything. The chain ends by itself when the
 * strength is undefined, and the id of the pending frame doubles as the sign that a flash is
 * running. Without WebGL2 or a working program the object stays usable but draws nothing.
 */
import { GLOW_FRAGMENT_SHADER, GLOW_VERTEX_SHADER } from './glowingBorderShaders.ts';

const BORDER_WIDTH = 2;
const FADE_IN_SECONDS = 0.3;
const HOLD_SECONDS = 1.5;
const FADE_OUT_SECONDS = 0.8;
const LAPS_PER_SECOND = 0.332;

/** Sizes at the top, at both sides and back: each layer swells as it runs around the edge. */
const LAYERS = [
  { sizes: [12, 22, 12], opacity: 0.3, coverage: 1 },
  { sizes: [1, 8, 1], opacity: 0.3, coverage: 1 },
  { sizes: [1, 8, 1], opacity: 0.3, coverage: 0.75 },
  { sizes: [2, 8, 2], opacity: 0.5, coverage: 1 },
];

/**
 * In CSS pixels; `#draw` turns them into device pixels.
 */
export interface GlowingElement {
  width: number;
  height: number;
  cornerRadius: number;
}

/** How strongly the border glows so many seconds after its flash began; nothing when the flash is over. */
export function glowOpacityAt(seconds: number): number | undefined {
  if (seconds < FADE_IN_SECONDS) return seconds / FADE_IN_SECONDS;
  // Negative until the hold is over. At 2 seconds it is 0.2, which leaves 1 - 0.2 / 0.8 = 0.75.
  const fading = seconds - FADE_IN_SECONDS - HOLD_SECONDS;
  if (fading < 0) return 1;
  return fading < FADE_OUT_SECONDS ? 1 - fading / FADE_OUT_SECONDS : undefined;
}

/** A glow that runs around an element once for each `flash`. Between flashes it costs nothing. */
export class GlowingBorder {
  /** Changes when the element does. */
  element: GlowingElement;
  readonly #canvas: HTMLCanvasElement;
  readonly #gl: WebGL2RenderingContext | null;
  readonly #program: WebGLProgram | undefined;
  #frame = 0;
  #progress = 0;

  constructor(canvas: HTMLCanvasElement, element: GlowingElement) {
    this.element = element;
    this.#canvas = canvas;
    // The shader lowers only alpha when the glow fades and leaves the colour as it is, so the page
    // must not take the colour as already multiplied.
    this.#gl = canvas.getContext('webgl2', { alpha: true, premultipliedAlpha: false });
    if (!this.#gl) {
      console.error('GlowingBorderCanvas: WebGL2 not supported');
      return;
    }
    this.#program = link(this.#gl);
  }

  /** Does nothing while one is running. */
  flash(): void {
    if (this.#frame || !this.#program) return;
    const started = performance.now();
    let previous = started;
    const next = (now: number) => {
      // A frame's timestamp may lie before the `performance.now()` of the call that asked for it,
      // so negative times count as 0.
      const opacity = glowOpacityAt(Math.max(0, now - started) / 1000);
      // Not reset between flashes: the next one goes on from where this one stopped.
      this.#progress = (this.#progress + (Math.max(0, now - previous) / 1000) * LAPS_PER_SECOND) % 1;
      previous = now;
      // The last frame is drawn with opacity 0, so nothing of the glow stays on the canvas.
      this.#draw(opacity ?? 0);
      this.#frame = opacity === undefined ? 0 : requestAnimationFrame(next);
    };
    this.#frame = requestAnimationFrame(next);
  }

  /**
   * Ends a running flash and frees the program. `flash` must not be called afterwards, as it would
   * draw with a deleted program.
   */
  dispose(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    if (this.#program) this.#gl?.deleteProgram(this.#program);
  }

  #draw(opacity: number): void {
    const gl = this.#gl as WebGL2RenderingContext;
    const program = this.#program as WebGLProgram;
    const canvas = this.#canvas;
    const density = window.devicePixelRatio || 1;
    const [width, height] = [canvas.clientWidth, canvas.clientHeight].map(size => Math.round(size * density));
    // Setting a canvas's size, even to the same value, clears it and makes a new buffer, so it is
    // done only after a change.
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });

    const place = (name: string) => gl.getUniformLocation(program, name);
    const scaled = (lengths: number[]) => lengths.map(length => length * density);
    gl.viewport(0, 0, width, height);
    gl.clearColor(0, 0, 0, 0);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.SRC_ALPHA, gl.ONE_MINUS_SRC_ALPHA);
    // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's word, no hook.
    gl.useProgram(program);
    gl.uniform2f(place('u_resolution'), width, height);
    gl.uniform2fv(place('u_rectSize'), scaled([this.element.width, this.element.height]));
    gl.uniform1f(place('u_cornerRadius'), this.element.cornerRadius * density);
    gl.uniform1f(place('u_borderWidth'), BORDER_WIDTH * density);
    // The shader's arrays hold four layers (MAX_LAYERS); a fifth needs a change there too.
    gl.uniform1i(place('u_layerCount'), LAYERS.length);
    gl.uniform1f(place('u_masterOpacity'), opacity);
    // Read anew for each frame, so a change of the design's colours shows even during a flash.
    gl.uniform4fv(place('u_color1'), colorOf(canvas, '--success'));
    gl.uniform4fv(place('u_color2'), colorOf(canvas, '--glow-2'));
    gl.uniform1fv(
      place('u_coverage'),
      LAYERS.map(({ coverage }) => coverage),
    );
    // The shader wants four sizes around the lap, so the middle one is used twice: [12, 22, 12]
    // becomes 24, 44, 44, 24 at a density of 2.
    gl.uniform4fv(
      place('u_glowSizes'),
      LAYERS.flatMap(({ sizes: [first, second, third] }) => scaled([first, second, second, third])),
    );
    gl.uniform1fv(
      place('u_opacity'),
      LAYERS.map(layer => layer.opacity),
    );
    gl.uniform1fv(
      place('u_layerProgress'),
      LAYERS.map(() => this.#progress),
    );
    // No buffers are bound: the vertex shader works out the four corners from the vertex number.
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  }
}

function link(gl: WebGL2RenderingContext): WebGLProgram | undefined {
  const program = gl.createProgram();
  const shaders = [
    compile(gl, gl.VERTEX_SHADER, GLOW_VERTEX_SHADER),
    compile(gl, gl.FRAGMENT_SHADER, GLOW_FRAGMENT_SHADER),
  ];
  for (const shader of shaders) if (shader) gl.attachShader(program, shader);
  if (shaders.every(Boolean)) gl.linkProgram(program);
  // Attached shaders live as long as the program.
  for (const shader of shaders) gl.deleteShader(shader);
  if (shaders.every(Boolean) && gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  // When a shader failed, `compile` has already logged why; only a failure to link is left to
  // report.
  if (shaders.every(Boolean)) {
    console.error('GlowingBorderCanvas program link error:', gl.getProgramInfoLog(program));
  }
  gl.deleteProgram(program);
  return undefined;
}

function compile(gl: WebGL2RenderingContext, type: GLenum, source: string): WebGLShader | null {
  const shader = gl.createShader(type) as WebGLShader;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  console.error('GlowingBorderCanvas shader compile error:', gl.getShaderInfoLog(shader));
  gl.deleteShader(shader);
  return null;
}

/** A colour of the design system, as four numbers from 0 to 1. */
function colorOf(element: Element, token: string): number[] {
  // The token has to be written as # and six hex digits: #336699 gives 0.2, 0.4, 0.6 and an alpha
  // of 1. Other notations do not give usable numbers.
  const hex = getComputedStyle(element).getPropertyValue(token).trim();
  return [1, 3, 5].map(start => Number.parseInt(hex.slice(start, start + 2), 16) / 255).concat(1);
}
