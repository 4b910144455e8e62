/** The line, funding and period on which money lands when nobody has placed it by hand. */
import { supplierKey } from '#shared/supplier-names';
import { isKeyOf, texts } from '#shared/values';
import { dayOf } from '../engine/calendar';
import { CASH_CATEGORY } from '../engine/figures';
import { APA_HEADS, CATEGORY_HEAD, NON_SPEND } from '../heads';
import type { Funding, LineMatch, PeriodSpan } from '../plan/records';

export type Movement = {
  date: string;
  /** A line that a person or an order has chosen. */
  link?: { line: string | null; why?: string | null; funding?: Funding | null } | null;
  category?: string | null;
  counterparty?: string | null;
  text?: string | null;
  head_hint?: string | null;
};

export type CandidateLine = { id: string; head: string | null; match?: LineMatch | null };
export type CandidatePeriod = PeriodSpan & { id: string };

export type DefaultPlacement = {
  line: string | null;
  head: string | null;
  funding: Funding | 'none';
  period: string | null;
  why: string;
};

type Found = { line: CandidateLine; why: string };

const UNPLACED: DefaultPlacement = { line: null, head: null, funding: 'owner', period: null, why: 'unbudgeted' };

/** Lower-cased a character at a time, so that a final Σ reads like any other. */
function lowerCased(text: string): string {
  return text.replaceAll('Σ', 'σ').toLowerCase();
}

/** Who pays for what a person has put on a period of that kind. */
export function fundingOf(head: string | null, periodKind: string | undefined): Funding {
  if (head === 'P11') return 'reserve';
  return periodKind === 'charter' && APA_HEADS.some((code) => code === head) ? 'apa' : 'owner';
}

export function allocDefault(
  movement: Movement,
  lines: readonly CandidateLine[],
  periods: readonly CandidatePeriod[] = [],
): DefaultPlacement {
  return defaultPlacer(lines, periods)(movement);
}

/** `allocDefault` for many movements: the lines' names and the periods' days are read once. */
export function defaultPlacer(
  lines: readonly CandidateLine[],
  periods: readonly CandidatePeriod[],
): (movement: Movement) => DefaultPlacement {
  const findLine = lineFinder(lines);
  const findPeriod = periodFinder(periods);
  return (movement) => {
    const { link, category } = movement;
    if (!link && NON_SPEND.some((name) => name === category)) return { ...UNPLACED, funding: 'none', why: 'not_spend' };
    if (!link && category === CASH_CATEGORY) return { ...UNPLACED, head: 'O11', why: 'cash_not_accounted' };

    const found = findLine(movement);
    if (!found) return { ...UNPLACED };
    const { id, head } = found.line;
    const period = findPeriod(movement.date);
    // What merely falls on a charter's days may be the yacht's own cost, so the charterer is not charged with it.
    const funding = link?.funding ?? fundingOf(head, undefined);
    return { line: id, head: head ?? null, funding, period: period?.id ?? null, why: found.why };
  };
}

/** Every line is tried by one test before any is tried by the next. */
function lineFinder(lines: readonly CandidateLine[]): (movement: Movement) => Found | null {
  const firstBy = (keysOf: (line: CandidateLine) => readonly (string | null)[]) => {
    const pairs = lines.flatMap((line) => keysOf(line).map((key) => [key, line] as const));
    const firsts = new Map(pairs.reverse());
    return (key: string | null | undefined) => (key ? firsts.get(key) : undefined);
  };
  const byId = firstBy((line) => [line.id]);
  const byName = firstBy((line) => texts(line.match?.counterparties).map(supplierKey));
  const byCategory = firstBy((line) => texts(line.match?.categories));
  const byHead = firstBy((line) => [line.head]);
  const keywords = lines.flatMap((line) =>
    texts(line.match?.keywords)
      .filter(Boolean)
      .map((word) => ({ line, word: lowerCased(word) })),
  );
  const byKeyword = (text: string) => keywords.find(({ word }) => text.includes(word))?.line;
  const found = (line: CandidateLine | undefined, why: string) => (line ? { line, why } : null);

  return ({ link, counterparty, category, text, head_hint }) => {
    if (link) return found(byId(link.line), link.why || 'person');
    return (
      found(byName(supplierKey(counterparty)), 'counterparty') ??
      found(byCategory(category), 'category') ??
      found(byKeyword(lowerCased(text ?? '')), 'keyword') ??
      found(byHead(head_hint || (isKeyOf(category, CATEGORY_HEAD) ? CATEGORY_HEAD[category] : null)), 'head')
    );
  };
}

export function periodFinder(periods: readonly CandidatePeriod[]): (date: string) => CandidatePeriod | undefined {
  const spans = periods
    .filter((period) => period.status !== 'cancelled')
    .map((period) => ({ period, first: dayOf(period.starts_on), last: dayOf(period.ends_on) }));
  const byDate = new Map<string, CandidatePeriod | undefined>();
  return (date) => {
    if (!byDate.has(date)) {
      const day = dayOf(date);
      byDate.set(date, spans.find(({ first, last }) => first <= day && day <= last)?.period);
    }
    return byDate.get(date);
  };
}
