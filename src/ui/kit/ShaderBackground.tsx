import { useEffect, useRef } from 'react';
import { BACKGROUND_FRAGMENT_SHADER, BACKGROUND_VERTEX_SHADER } from './backgroundShaders.ts';
import styles from './ShaderBackground.module.css';

/** Without a graphics card a sharp picture would hold up the window for seconds. The waves are soft anyway. */
const SLOW_DENSITY = 0.25;

/** The slowly moving backdrop of pages outside a project. Without WebGL it is absent. */
export function ShaderBackground({ opacity = 1 }: { opacity?: number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => startBackground(canvas.current as HTMLCanvasElement), []);
  return <canvas ref={canvas} aria-hidden className={styles.canvas} style={{ opacity }} />;
}

/** Draws until the returned function is called. */
function startBackground(canvas: HTMLCanvasElement): (() => void) | undefined {
  const { gl, isFast } = openContext(canvas);
  if (!gl) {
    console.warn('WebGL not supported');
    return undefined;
  }
  const picture = preparePicture(gl);
  if (!picture) return undefined;

  const started = Date.now();
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)');
  let frame = 0;

  const draw = () => {
    const resized = fitToDisplay(canvas, gl, isFast ? window.devicePixelRatio || 1 : SLOW_DENSITY);
    const moves = isFast && !reducedMotion.matches;
    // A canvas that stands still keeps its picture until it changes its size.
    if (moves || resized) picture.draw(moves ? (Date.now() - started) / 1000 : 0);
    if (moves) frame = requestAnimationFrame(draw);
  };
  const redraw = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(draw);
  };

  const resizes = new ResizeObserver(redraw);
  resizes.observe(canvas);
  reducedMotion.addEventListener('change', redraw);

  return () => {
    cancelAnimationFrame(frame);
    resizes.disconnect();
    reducedMotion.removeEventListener('change', redraw);
    picture.free();
  };
}

/** Without a graphics card every frame would cost a processor core that the agents need: there it stands still. */
function openContext(canvas: HTMLCanvasElement) {
  const gl = canvas.getContext('webgl', { alpha: true, antialias: true, preserveDrawingBuffer: false });
  return { gl, isFast: gl !== null && !isDrawnInSoftware(gl) };
}

/** Goes by the name, because Chromium reports no performance caveat for its own software renderer. */
function isDrawnInSoftware(gl: WebGLRenderingContext): boolean {
  const names = gl.getExtension('WEBGL_debug_renderer_info');
  const renderer = names ? String(gl.getParameter(names.UNMASKED_RENDERER_WEBGL)) : '';
  return /swiftshader|llvmpipe|softpipe|software|basic render/i.test(renderer);
}

/** Gives the drawing buffer its number of pixels to one of the page, and tells whether it had to change. */
function fitToDisplay(canvas: HTMLCanvasElement, gl: WebGLRenderingContext, density: number): boolean {
  const width = Math.round(canvas.clientWidth * density);
  const height = Math.round(canvas.clientHeight * density);
  if (canvas.width === width && canvas.height === height) return false;
  canvas.width = width;
  canvas.height = height;
  gl.viewport(0, 0, width, height);
  return true;
}

function preparePicture(gl: WebGLRenderingContext) {
  const vertex = compileShader(gl, gl.VERTEX_SHADER, BACKGROUND_VERTEX_SHADER);
  const fragment = compileShader(gl, gl.FRAGMENT_SHADER, BACKGROUND_FRAGMENT_SHADER);
  const program = vertex && fragment && linkProgram(gl, vertex, fragment);
  const buffer = gl.createBuffer();
  const free = () => {
    gl.deleteProgram(program);
    gl.deleteShader(vertex);
    gl.deleteShader(fragment);
    gl.deleteBuffer(buffer);
  };
  if (!program) {
    free();
    return undefined;
  }

  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW);
  const position = gl.getAttribLocation(program, 'position');
  const resolution = gl.getUniformLocation(program, 'iResolution');
  const time = gl.getUniformLocation(program, 'iTime');

  const draw = (seconds: number) => {
    gl.useProgram(program);
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    gl.enableVertexAttribArray(position);
    gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0);
    gl.uniform2f(resolution, gl.drawingBufferWidth, gl.drawingBufferHeight);
    gl.uniform1f(time, seconds);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  };
  return { draw, free };
}

function compileShader(gl: WebGLRenderingContext, kind: GLenum, source: string): WebGLShader | null {
  const shader = gl.createShader(kind);
  if (!shader) return null;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  console.error('Shader compile error:', gl.getShaderInfoLog(shader));
  gl.deleteShader(shader);
  return null;
}

function linkProgram(
  gl: WebGLRenderingContext,
  vertex: WebGLShader,
  fragment: WebGLShader,
): WebGLProgram | null {
  const program = gl.createProgram();
  gl.attachShader(program, vertex);
  gl.attachShader(program, fragment);
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  console.error('Program link error:', gl.getProgramInfoLog(program));
  gl.deleteProgram(program);
  return null;
}
