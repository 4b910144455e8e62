import type { LineBody } from '#shared/budget/plan/records';
import { lifeOf } from '../approval/story';
import type { YearContext } from '../frame/context';
import { perView } from '../frame/kept-reads';

/** One month of a line, typed by hand and not yet saved. `opened` is the line on which it was typed. */
export type WhatIf = { line: string; month: number; minor: number; opened: LineBody | null };

export const draftState = perView<{ whatIf: WhatIf | null; show: 'lines' | 'months' }>(() => ({
  whatIf: null,
  show: 'lines',
}));

/** A yacht's draft for a year still to come, which the owner has seen. */
export function isDraftEditor(ctx: YearContext): boolean {
  const { kind, elapsed_bp, status } = ctx.report.plan;
  if (kind !== 'vessel' || elapsed_bp !== 0 || status !== 'draft' || ctx.preview) return false;
  const { asked, first } = lifeOf(ctx);
  return Boolean(asked ?? first);
}

/** The what-if with its line. One whose line has left the budget is forgotten. */
export function whatIfOf(ctx: YearContext) {
  const state = draftState(ctx);
  const line = ctx.report.lines.find(({ qzid }) => qzid === state.whatIf?.line);
  if (!line) state.whatIf = null;
  return line && state.whatIf ? { ...state.whatIf, line } : null;
}

export type Pin = NonNullable<ReturnType<typeof whatIfOf>>;
