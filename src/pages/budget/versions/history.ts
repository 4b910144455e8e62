/** What every telling of a plan's versions reads, and the row in which it shows one event. */
import '../approval/approval.css';
import { amountText } from '#pages/kit/amount';
import { chip } from '#pages/kit/chip';
import { el, flag } from '#pages/kit/el';
import { listRow } from '#pages/kit/list';
import type { Tone } from '#pages/kit/tone';
import type { Proposal } from '#shared/budget/plan/facts';
import type { VersionBody } from '#shared/budget/plan/records';
import { approvalOf } from '../approval/stamp';
import type { BudgetContext, YearContext } from '../frame/context';

/**
 * An event carries finished words, so the row needs no plan or currency. `amount` is optional
 * because some events, such as a request for changes, have no sum.
 */
export interface Event {
  word: string;
  tone: Tone;
  title: string;
  detail: string;
  /**
   * never
   */
  amount?: string;
}

export function eventRow({ word, tone, title, detail, amount }: Event, { narrow = false } = {}): HTMLElement {
  const start = el('span', { class: 'b2-mark', 'data-narrow': flag(narrow) }, chip(word, tone));
  return listRow({ start, title, subtitle: detail, end: amount && amountText(amount), wrap: true });
}

/** The oldest first. */
export function versionsOf({ detail }: Pick<BudgetContext, 'detail'>): VersionBody[] {
  // `map` builds a new array, so sorting here does not reorder the versions held in the context.
  // Missing detail gives an empty list.
  return (detail?.versions ?? []).map(({ body }) => body).sort((one, other) => one.version - other.version);
}

/** The first proposal since the owner's approval before this version. */
export function proposalOf(ctx: Pick<YearContext, 'report' | 'detail' | 'facts'>, version: number): Proposal | null {
  // Relies on the ascending order from versionsOf: the last match is the nearest earlier approval.
  // For version 3 with 1 and 2 approved, that is 2.
  const before = versionsOf(ctx).findLast((each) => each.version < version && each.kind === 'approved');
  const since = (before && approvalOf(ctx, before.version)?.at) ?? '';
  // Stamps are compared as text, so both must use one format. A proposal stamped exactly at the
  // earlier approval is excluded, and `find` takes the first match in stored order.
  return ctx.facts?.proposals?.find(({ at }) => at > since) ?? null;
}
