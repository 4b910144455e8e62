import { keepNumber } from '#pages/kit/format';

/** No reference number in these texts breaks over two lines. */
export function keepNumbersIn(root: Element): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const words = node.textContent ?? '';
    const kept = keepNumber(words);
    if (kept !== words) node.textContent = kept;
  }
}
