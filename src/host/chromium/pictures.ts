import type { Page } from 'puppeteer-core';
import { SerialQueues } from '#shared/async';
import type { HeadlessBrowser } from './headless';

const QUALITY = 0.85;

/** A phone's largest photo takes 200 MB once it is unpacked, so they go one at a time. */
const queue = new SerialQueues<HeadlessBrowser>();

/** Runs in the page, where a picture stands upright, as its camera has noted. */
async function drawnSmaller(input: HTMLInputElement, longEdge: number, quality: number): Promise<string> {
  const picture = await createImageBitmap(input.files?.[0] ?? new Blob());
  const scale = Math.min(1, longEdge / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(picture.width * scale));
  canvas.height = Math.max(1, Math.round(picture.height * scale));
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('The page cannot draw.');
  // A JPEG has no transparent parts, and they would turn black.
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', quality);
}

async function shrinkIn(page: Page, path: string, longEdge: number): Promise<Uint8Array> {
  // By its path: the pipe to the browser takes seconds for a photo.
  await page.setContent('<input type="file">');
  const input = await page.$('input');
  if (!input) throw new Error('The page has no field for a file.');
  await input.uploadFile(path);
  const address = await input.evaluate(drawnSmaller, longEdge, QUALITY);
  return Buffer.from(address.slice(address.indexOf(',') + 1), 'base64');
}

export function shrinkPicture(browser: HeadlessBrowser, path: string, longEdge: number): Promise<Uint8Array> {
  return queue.run(browser, () => browser.inPage((page) => shrinkIn(page, path, longEdge)));
}
