/** How the editors of lines open, and what follows their saves. */
import { type Content, el, fill } from '#pages/kit/el';
import { toast } from '#pages/kit/toast';
import { leaving, settle } from '#pages/kit/unsaved';
import type { BudgetContext } from '../frame/context';
import { perView } from '../frame/kept-reads';

/** Marks a line's figure that was typed and not set. A save draws the field anew. */
export const NOT_SET = 'data-not-set';

/** Why the plan can't be proposed yet: the owner would approve another figure than the one that its author sees. */
export function unsetRefusal({ s }: Pick<BudgetContext, 's'>): string | null {
  if (!s.root.querySelector(`[${NOT_SET}]`)) return null;
  return 'A figure that you typed on a line is not set yet. Set it or close the line, then propose.';
}

/** Opens a line, or closes the one that is open, with its forms. */
export function toggleLine(ctx: BudgetContext, qzid: string, show = ctx.paint): void {
  const open = ctx.page.querySelector('.b2-drawer, .b2-line-panel');
  leaving(open, () => {
    const openForms = openFormsOf(ctx);
    for (const [key, place] of openForms) if (open?.contains(place)) openForms.delete(key);
    ctx.openLine = ctx.openLine === qzid ? null : qzid;
    show();
  });
}

type Outcome = { ok: true } | { ok: false; error: string };

/** The answer of a save that went through. A refusal is toasted, and answers null. */
export async function saved<Answer extends Outcome>(call: Promise<Answer>, fallback = 'Not saved') {
  const answer = await call;
  if (isGranted(answer)) return answer;
  toast(('error' in answer && answer.error) || fallback, { tone: 'error' });
  return null;
}

function isGranted<Answer extends Outcome>(answer: Answer): answer is Extract<Answer, { ok: true }> {
  return answer.ok;
}

export function sayAndReload(ctx: BudgetContext, sentence: string): Promise<void> {
  toast(sentence);
  settle(ctx.page);
  return ctx.reload();
}

const openFormsOf = perView(() => new Map<string, HTMLElement>());

interface Editor {
  show(edit: () => void): Content;
  form(close: () => void): Content;
}

/**
 * A place that shows something, or the form that changes it. An open form outlives a repaint, since one may come at
 * any time from another person's change.
 */
export function editorPlace(ctx: BudgetContext, name: string, { show, form }: Editor): HTMLElement {
  const openForms = openFormsOf(ctx);
  const key = `${ctx.fy} ${name}`;
  const kept = openForms.get(key);
  if (kept) return kept;

  const place = el('div', { class: 'b2-editor', 'data-lasting': '' });
  function edit(): void {
    openForms.set(key, place);
    fill(place, form(close));
    place.querySelector<HTMLElement>('input, textarea')?.focus();
  }
  function close(): void {
    openForms.delete(key);
    fill(place, show(edit));
    place.querySelector('button')?.focus({ preventScroll: true });
  }
  fill(place, show(edit));
  return place;
}

/** In these editors an empty field is zero. */
export function typedIn({ value }: HTMLInputElement): string {
  return value.trim() || '0';
}
