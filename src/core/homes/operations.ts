/*
 * Answers requests for one role's home facts or for the dashboard summary. Whatever options arrive
 * are first rebuilt field by field from unknown input, then passed with the current time to the
 * builder chosen by kind. Both entry points ignore the sender.
 */
import type { Operations, Sender } from '#bridge/operations';
import { now } from '#shared/clock';
import { isDay } from '#shared/days';
import { idOf, isKeyOf, isPresent, list, numberOrNull, record, records, text } from '#shared/values';
import { dashboardSummary } from './dashboard';
import { closeFacts } from './facts/close';
import { fleetFacts } from './facts/fleet';
import { ownerFacts } from './facts/owner';
import { todayFacts } from './facts/today';
import type { HomeFactsOf, HomeKind, HomeOptions } from './records';

const MAX_RANGES = 6;

/**
 * A home kind without a builder here fails to compile.
 */
const FACTS = { owner: ownerFacts, fleet: fleetFacts, today: todayFacts, close: closeFacts } satisfies {
  [Kind in HomeKind]: (options: HomeOptions, time: number) => Promise<HomeFactsOf[Kind]>;
};

/** What cannot be read is left out, and the home then covers what it covers by itself. */
function optionsOf(sent: unknown): HomeOptions {
  const { mcIds, ranges, month, since } = record(sent);
  const spans = records(ranges).map(({ from, to }) => ({ from: text(from), to: text(to) }));
  const { from, to, name } = record(month);
  // Unparsable text gives NaN, which the finite check below turns into no `since` at all.
  const lastLooked = Date.parse(text(since));
  // Filtering comes before the cut: of eight ranges with two invalid, all six valid ones survive.
  // Spreading `false` adds no key.
  return {
    mcIds: list(mcIds).map(numberOrNull).filter(isPresent),
    ranges: spans.filter((span) => isDay(span.from) && isDay(span.to)).slice(0, MAX_RANGES),
    ...(isDay(from) && isDay(to) && { month: { from, to, name: text(name) } }),
    ...(Number.isFinite(lastLooked) && { since: new Date(lastLooked).toISOString() }),
  };
}

function roleHomeFacts<Kind extends HomeKind>(kind: Kind, options?: HomeOptions): Promise<HomeFactsOf[Kind]>;
async function roleHomeFacts(kind: HomeKind, options?: HomeOptions) {
  // Types don't hold at runtime, so an unlisted kind is rejected before the lookup.
  if (!isKeyOf(kind, FACTS)) throw new Error('Unknown home');
  return FACTS[kind](optionsOf(options), now());
}

export const homeOperations = {
  roleHomeFacts: (_sender: Sender, kind: HomeKind, options?: HomeOptions) => roleHomeFacts(kind, options),
  dashboardSummary: (_sender: Sender, id: number) => dashboardSummary(idOf(id)),
} satisfies Operations;
