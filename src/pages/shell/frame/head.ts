/** The head of the module panel. */
import { chip } from '#pages/kit/chip';
import { el, fill, isShown } from '#pages/kit/el';
import type { HeaderMeta } from '#pages/kit/surfaces';
import { region } from '#pages/navigation/frame';
import { classifySubtitle, titleChipTone } from './head-words';

const TITLE_PARTS = '.tc-title, .tc-title-text, .tc-eyebrow';
/** Less of a subtitle says nothing. */
const LEAST_LINE_WIDTH = 140;

export function setTitle(crumb: string, title: string, chipText?: string | null, subtitle?: string | null): void {
  const { word, facts = [], line = '' } = classifySubtitle(subtitle);
  fill(
    region('tc-title'),
    el('span', { class: 'tc-title-text', title }, title),
    chipText ? chip(chipText, titleChipTone(chipText)) : null,
    word && el('span', { class: 'tc-title-word' }, word),
  );
  Object.assign(headMeta().line, { textContent: line, title: line, hidden: !line });
  setHeaderMeta({ label: crumb, chips: facts.map((fact) => chip(fact)) });
}

/** A field that is left out leaves its part alone. */
export function setHeaderMeta({ label, chips }: HeaderMeta): void {
  if (label !== undefined) region('tc-crumb').textContent = label ?? '';
  if (!chips) return;
  const row = headMeta().chips;
  fill(row, chips);
  row.hidden = !row.hasChildNodes();
}

let meta: Record<'line' | 'chips', HTMLElement> | undefined;

function headMeta(): Record<'line' | 'chips', HTMLElement> {
  if (meta) return meta;
  meta = { line: el('div', { id: 'tc-head-line', hidden: '' }), chips: el('div', { id: 'tc-head-chips', hidden: '' }) };
  region('tc-title').after(el('div', { id: 'tc-head-meta' }, meta.line, meta.chips));
  return meta;
}

export function groupHeadTools(): void {
  wrapperOf(region('tc-actions'), 'tc-tools');
}

export function eyebrowOf(bank: boolean): HTMLElement {
  return wrapperOf(region(bank ? 'bank-holder-line' : 'tc-crumb'), 'tc-eyebrow');
}

export function ensureEyebrows(): void {
  eyebrowOf(false);
  eyebrowOf(true);
}

function wrapperOf(element: HTMLElement, className: string): HTMLElement {
  if (element.parentElement?.classList.contains(className)) return element.parentElement;
  const wrapper = el('div', { class: className });
  element.replaceWith(wrapper);
  wrapper.append(element);
  return wrapper;
}

/**
 * When one row would cut the head's words, the time of the last refresh gives way first, then the subtitle or what is
 * marked as spare. At last the head takes two rows.
 */
export function initHeadFit(): void {
  const head = region('tc-head');
  const isCut = (selector: string) =>
    [head, ...head.querySelectorAll(selector)].some((part) => part.scrollWidth > part.clientWidth + 1);
  const fitHead = () => {
    if (!isShown(head)) return;
    head.classList.remove('tc-tight', 'tc-brief', 'tc-wrap');
    head.classList.toggle('tc-tight', isCut(`${TITLE_PARTS}, #tc-head-line`));
    const { line } = headMeta();
    const isStub = line.clientWidth < Math.min(line.scrollWidth, LEAST_LINE_WIDTH);
    head.classList.toggle('tc-brief', isStub || isCut(TITLE_PARTS));
    head.classList.toggle('tc-wrap', isCut(TITLE_PARTS));
  };
  let isWaiting = false;
  // To measure lays the whole page out, which the next frame does in any case.
  const fitInNextFrame = () => {
    if (isWaiting) return;
    isWaiting = true;
    requestAnimationFrame(() => {
      isWaiting = false;
      fitHead();
    });
  };
  // The panel is watched, not the head, whose own height changes with the wrap.
  new ResizeObserver(fitHead).observe(region('tc-panel'));
  new MutationObserver(fitInNextFrame).observe(head, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['hidden'],
  });
}
