/** Paints a motor yacht at anchor off a coast. */
import { createCanvas, Path2D, type SKRSContext2D } from '@napi-rs/canvas';

const WIDTH = 1600;
const HEIGHT = 1000;
/**
 * The coast's outlines end at this height, so they have to be redrawn if it moves.
 */
const HORIZON = 560;
/**
 * The hull's outline ends here, and the reflection is mirrored about this line.
 */
const WATERLINE = 690;
const RIPPLES = 420;
const JPEG_QUALITY = 86;
const GLASS = '#1d2f40';

/** Outlines in SVG's path language, from back to front. */
const COAST: [color: string, path: string][] = [
  ['#9fb6c9', 'M0 560V440Q140 370 290 430T560 470T900 540L1010 560Z'],
  ['#7795a8', 'M0 560V500Q120 450 260 505T560 560Z'],
  ['#a9bdcd', 'M1240 560Q1400 490 1600 505V560Z'],
];
/**
 * Drawn twice, once mirrored and once upright. Coordinates are pixels of the whole picture, and
 * later shapes cover earlier ones.
 */
const YACHT: [color: string, path: string][] = [
  ['#dfe5ea', 'M700 440L726 362H744L752 440ZM690 392H790V400H690Z'],
  ['#f4f6f8', 'M672 432a17 17 0 1 1 34 0ZM776 432a17 17 0 1 1 34 0Z'],
  ['#e9edf1', 'M590 432H880L868 446H760L790 486H700L672 446H604Z'],
  ['#f7f9fa', 'M470 482H900Q950 490 1000 548H560L540 500H484Z'],
  [GLASS, 'M610 502H912Q936 514 952 534H632Z'],
  ['#ffffff', 'M370 544H1010Q1080 552 1140 612H450L436 562H384Z'],
  [GLASS, 'M510 566H1030Q1060 578 1080 598H530Z'],
  ['#fbfcfd', 'M250 690V672H290L330 618H900Q1140 610 1370 566Q1320 640 1262 690Z'],
  [GLASS, 'M520 644H680V660H526ZM720 644H880V660H720ZM930 642H1040L1034 658H930ZM1090 634H1160L1152 649H1090Z'],
  ['#16304d', 'M250 680H1274L1260 694H256Z'],
];

function fillBand(pen: SKRSContext2D, top: number, bottom: number, [from, to]: [string, string]): void {
  const shades = pen.createLinearGradient(0, top, 0, bottom);
  shades.addColorStop(0, from);
  shades.addColorStop(1, to);
  pen.fillStyle = shades;
  pen.fillRect(0, top, WIDTH, bottom - top);
}

function fillShapes(pen: SKRSContext2D, shapes: [string, string][]): void {
  for (const [color, path] of shapes) {
    pen.fillStyle = color;
    pen.fill(new Path2D(path));
  }
}

function drawReflection(pen: SKRSContext2D): void {
  pen.save();
  // Maps y to 1069.5 - 0.55y: the waterline at 690 stays where it is, while the top of the mast at
  // 362 lands at about 870, a flattened mirror image.
  pen.transform(1, 0, 0, -0.55, 0, WATERLINE * 1.55);
  Object.assign(pen, { globalAlpha: 0.2, filter: 'blur(5px)' });
  fillShapes(pen, YACHT);
  pen.restore();
}

/** Scattered by two primes, so that the picture is always the same. */
function drawRipples(pen: SKRSContext2D): void {
  pen.fillStyle = '#ffffff1c';
  for (let index = 0; index < RIPPLES; index++) {
    // The power crowds the ripples towards the horizon: number 210 of 420 has a depth of 0.33, not
    // 0.5, and lies at about 705. Nearer ones are also longer and thicker.
    const depth = (index / RIPPLES) ** 1.6;
    // Ripple 1 gives 8532 % 1600 - 40 = 492. Taking off 40 lets some ripples start outside the
    // left edge.
    const left = ((index * index * 7919 + index * 613) % WIDTH) - 40;
    pen.fillRect(left, HORIZON + depth * (HEIGHT - HORIZON), 24 + depth * 110, 1 + depth * 2);
  }
}

export function drawYacht(): Buffer {
  const canvas = createCanvas(WIDTH, HEIGHT);
  const pen = canvas.getContext('2d');
  fillBand(pen, 0, HORIZON, ['#5b9bd3', '#f1e6d6']);
  fillShapes(pen, COAST);
  fillBand(pen, HORIZON, HEIGHT, ['#4f93b3', '#0d4668']);
  // The order matters: the reflection lies on the sea, the ripples cross the reflection, and the
  // yacht comes last so that no ripple crosses her.
  drawReflection(pen);
  drawRipples(pen);
  fillShapes(pen, YACHT);
  return canvas.toBuffer('image/jpeg', JPEG_QUALITY);
}
