/** Words that end in an ellipsis can be read whole as a hint, also where nobody thought that they would be too long. */
export function initCutWords(): void {
  document.addEventListener('pointerover', ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    const cut = [target, target.parentElement].find((element) => element && isCut(element));
    const hint = target.closest<HTMLElement>('[title]')?.title ?? '';
    if (!cut || cut.title || hint.includes(cut.textContent)) return;
    // What the whole control says of itself stays below.
    cut.title = [cut.textContent, hint].filter(Boolean).join('\n');
    cut.addEventListener('pointerleave', () => cut.removeAttribute('title'), { once: true });
  });
}

function isCut(element: HTMLElement): boolean {
  return element.scrollWidth > element.clientWidth && getComputedStyle(element).textOverflow === 'ellipsis';
}
