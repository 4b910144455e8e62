/** The slowly flowing marble behind the card's face. */
import { el } from '#pages/kit/el';
import { SECOND_MS } from '#shared/days';
import { clamp } from '#shared/values';

/**
 * These values are written into the shader's source as text, and the card's CSS gradient uses the
 * same colours. Each must be a six-digit hex. `scale` needs a fraction: 1 would be written as an
 * integer, which GLSL does not multiply with a float.
 */
export const TEX = { dark: '#4a0f26', middle: '#6b1636', light: '#8f2a52', scale: 1.15, speed: 0.22 };

/** The pattern starts this far in, so that its first frame is already developed. */
const START_SECONDS = 1.8;

/** One triangle that covers the canvas. */
const VERTEX_SOURCE = `#version 300 es
void main() {
  gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4.0 - 1.0, 0.0, 1.0);
}`;

/**
 * '#4a0f26' becomes `(vec3(74,15,38) / 255.0)`: the array joins with commas and the division
 * brings each channel into 0 to 1.
 */
function glslColour(hex: string): string {
  return `(vec3(${[1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16))}) / 255.0)`;
}

function fragmentSource(): string {
  // `#version` follows the backtick directly because GLSL accepts it only on the first line. The
  // loop bends the coordinates five times, each fold weaker than the last, from 0.55 down to 0.11.
  return `#version 300 es
precision highp float;
uniform vec2 size;
uniform float time;
out vec4 colour;
void main() {
  vec2 at = gl_FragCoord.xy / size;
  vec2 flow = (gl_FragCoord.xy / size.y) * 2.4 * ${TEX.scale};
  for (float fold = 1.0; fold < 6.0; fold++) flow += 0.55 / fold * sin(fold * 1.3 * flow.yx + time + fold * vec2(1.7, 0.6));
  float vein = 0.5 + 0.5 * sin(flow.x + flow.y);
  vec3 marble = mix(${glslColour(TEX.dark)}, ${glslColour(TEX.middle)}, smoothstep(0.0, 0.55, vein));
  marble = mix(marble, ${glslColour(TEX.light)}, smoothstep(0.5, 1.0, vein));
  float sheen = 0.09 * (1.0 - smoothstep(0.0, 0.9, distance(at, vec2(0.1, 1.0))));
  float rim = 1.0 - 0.3 * smoothstep(0.35, 0.8, distance(at, vec2(0.5)));
  float grain = 0.03 * (fract(sin(dot(gl_FragCoord.xy + time, vec2(12.9898, 78.233))) * 43758.5453) - 0.5);
  colour = vec4(marble * rim + sheen + grain, 1.0);
}`;
}

function linkedProgram(gl: WebGL2RenderingContext): WebGLProgram | null {
  const program = gl.createProgram();
  const sources = new Map([
    [gl.VERTEX_SHADER, VERTEX_SOURCE],
    [gl.FRAGMENT_SHADER, fragmentSource()],
  ]);
  // No compile status is read here: a shader that failed to compile also makes the link fail, so
  // the check at the end covers both.
  for (const [type, source] of sources) {
    const shader = gl.createShader(type);
    if (!shader) return null;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  return gl.getProgramParameter(program, gl.LINK_STATUS) ? program : null;
}

/** Without WebGL 2 the card keeps its plain look. */
export function mountShader(card: HTMLElement, reduced: boolean): void {
  const canvas = el('canvas', { 'aria-hidden': 'true' });
  const gl = canvas.getContext('webgl2', { alpha: false, antialias: true });
  // The canvas joins the card only once the program has linked, so a failure leaves the card
  // untouched.
  const program = gl && linkedProgram(gl);
  if (!gl || !program) return;
  gl.useProgram(program);
  card.prepend(canvas);

  let time = START_SECONDS;
  let frame = 0;
  const draw = () => {
    gl.viewport(0, 0, canvas.width, canvas.height);
    gl.uniform2f(gl.getUniformLocation(program, 'size'), canvas.width, canvas.height);
    gl.uniform1f(gl.getUniformLocation(program, 'time'), time);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  };
  // The browser gives no frames to a page that is not visible.
  const animate = (at: number) => {
    // The time comes from the frame's own timestamp, not from a count of frames, so the speed is
    // the same at any refresh rate: 10 seconds give 1.8 + 2.2 = 4.
    time = START_SECONDS + (at / SECOND_MS) * TEX.speed;
    draw();
    // The loop ends by itself once the canvas has left the document.
    if (canvas.isConnected) frame = requestAnimationFrame(animate);
  };

  // Observing reports the size once at the start, which draws the single frame that reduced motion
  // keeps. Setting a canvas's size clears it, so each resize must draw again.
  new ResizeObserver(() => {
    const ratio = clamp(devicePixelRatio, 1, 3);
    canvas.width = Math.round(card.offsetWidth * ratio);
    canvas.height = Math.round(card.offsetHeight * ratio);
    draw();
  }).observe(card);
  if (reduced) return;
  // The last entry is the newest state. Cancelling first prevents two loops from running side by
  // side when the card is reported visible twice.
  new IntersectionObserver((entries) => {
    cancelAnimationFrame(frame);
    if (entries.at(-1)?.isIntersecting) frame = requestAnimationFrame(animate);
  }).observe(card);
}
