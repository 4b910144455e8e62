/** One budget move in full: what it takes from which line, who asked and who decided. */
import type { PlanDetail } from '#pages/budget/frame/context';
import { leftOn } from '#pages/budget/versions/move-model';
import type { Move } from '#pages/budget/versions/waiting-move';
import { quoted } from '#pages/budget/words/approvals';
import { atWords } from '#pages/budget/words/days';
import { norm } from '#pages/budget/words/people';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { timeIn } from '#shared/zones';
import type { InboxCard } from './model/cards';
import { roleWords } from './model/words';

/**
 * An entry of the people record, which is keyed by normalised id. A null name is possible, so
 * readers supply their own fallback words.
 */
interface Member {
  name: string | null;
  role: string;
  dept: string | null;
  lead: boolean;
}

export interface MoveFacts {
  plan: Pick<PlanDetail, 'moves'>;
  report: Pick<BudgetReport, 'plan' | 'lines'>;
  people: Readonly<Partial<Record<string, Member>>>;
}

/** Who asked for a move, for the question whether to decline it. */
export interface Asked {
  name: string;
  when: string;
  from: string;
  to: string;
  tz: string | null;
}

/**
 * Both figures are already written as money, so nothing can be calculated from them later.
 */
type Change = readonly [before: string, after: string];

export interface ChangedLine {
  name: string;
  budget: Change;
  left: Change;
}

type Line = ReportLine | undefined;

/**
 * Undefined when the report lacks the line. Callers that write words put a general phrase in its
 * place, while moveStory drops the table.
 */
function lineIn({ report }: MoveFacts, id: string): Line {
  return report.lines.find(({ qzid }) => qzid === id);
}

/** The network service may name a move that this Mac knows by another id. */
export function moveOf(card: InboxCard, facts: MoveFacts): Move | null {
  const { moves } = facts.plan;
  // A card that is not done can only resemble a move that is still asked. A done card looks for
  // its own verb as the state.
  const state = card.done?.verb ?? 'asked';
  const isAlike = (move: Move) => {
    const [from, to] = [lineIn(facts, move.from), lineIn(facts, move.to)];
    const isSame = move.state === state && move.amount_minor === card.amount_minor;
    // Lines are compared by name, since the card carries them only as text: its sub must contain,
    // for example, "Repairs → Yard". A line missing from the report rules the move out.
    return isSame && from && to && card.sub.includes(`${from.name} → ${to.name}`);
  };
  // An equal id wins over everything, whatever the state of the move. Only without one does the
  // first lookalike in plan order count.
  return moves.find(({ qzid }) => qzid === card.id) ?? moves.find(isAlike) ?? null;
}

/**
 * Fills every word with a fallback, so the result can be shown even when the asker or a line is
 * unknown. The zone travels along because the time is already written in it.
 */
export function askedOf(move: Move, facts: MoveFacts): Asked {
  const { time_zone: tz } = facts.report.plan;
  return {
    name: memberIn(facts, move.asked.by)?.name ?? 'Someone',
    when: dayTime(move.asked.at, tz),
    from: lineIn(facts, move.from)?.name ?? 'its line',
    to: lineIn(facts, move.to)?.name ?? 'the other line',
    tz,
  };
}

/**
 * The id goes through norm before the lookup, so "qz:person:CAP" finds the entry "cap". Keys of
 * people must have that same form.
 */
function memberIn({ people }: MoveFacts, id: string | null | undefined): Member | undefined {
  return people[norm(id)];
}

function named(line: Line): string {
  return joinPresent([line?.name ?? 'a line', line?.head && `(${line.head})`], ' ');
}

/**
 * The change is signed: negative for the line that gives, positive for the one that receives.
 * Budget and what is left shift by the same amount.
 */
function changedLine(line: ReportLine, change: number, isApplied: boolean, currency: string): ChangedLine {
  const words = (now: number): Change => {
    // The report already contains an applied move, so its figure is the "after" and the change is
    // taken back to get the "before". With a budget of 1,000,000 and a change of -150,000, an
    // applied move reads €11,500 → €10,000 and a waiting one €10,000 → €8,500.
    const before = isApplied ? now - change : now;
    return [money0(before, currency), money0(before + change, currency)];
  };
  return {
    name: joinPresent([line.name, line.head], ' '),
    budget: words(line.budget_minor),
    left: words(leftOn(line)),
  };
}

/** What else was taken from the same line since this move was asked for. */
function alreadyGiven(move: Move, facts: MoveFacts, isDecided: boolean): string[] {
  const { currency, time_zone: tz } = facts.report.plan;
  const from = lineIn(facts, move.from)?.name ?? 'The line';
  // flatMap filters and writes in one pass: an empty array drops a move, a one-element array keeps
  // its sentence. Sentences stay in plan order.
  return facts.plan.moves.flatMap((other) => {
    const at = other.decided?.at;
    // Only other moves out of the same line that were applied and carry a decision time count. The
    // move itself must be left out, or it would be listed as its own predecessor.
    if (other.qzid === move.qzid || other.from !== move.from || other.state !== 'applied' || !at) return [];
    // Compares only the day part of the two stamps, so a move applied on the very day of the ask
    // is kept whatever the hour.
    if (at.slice(0, 10) < move.asked.at.slice(0, 10)) return [];
    // For a decided move the list stops before its own decision, so the story tells what was known
    // then. The stamps are compared as text, which needs them in one common ISO form. An open move
    // has no such end.
    if (isDecided && move.decided && at >= move.decided.at) return [];
    const gave = `${from} ${isDecided ? 'had already given' : 'already gave'} ${money0(other.amount_minor, currency)}`;
    const decider = memberIn(facts, other.decided?.by)?.name ?? 'the manager';
    return [`${gave} to ${lineIn(facts, other.to)?.name ?? 'another line'} ${atWords(at, tz)} (${decider}).`];
  });
}

/**
 * Every state but "applied" reads as "Declined", so callers must first make sure that the move was
 * decided.
 */
function verbOf({ state }: Move): 'Applied' | 'Declined' {
  return state === 'applied' ? 'Applied' : 'Declined';
}

function leadOf(card: InboxCard, move: Move, facts: MoveFacts, isWithin: boolean): string {
  const { currency, time_zone: tz } = facts.report.plan;
  const lines = `${named(lineIn(facts, move.from))} → ${named(lineIn(facts, move.to))}`;
  // Without a decision on both the card and the move, the lead names the two lines and nothing
  // more.
  if (!card.done || !move.decided) return lines;
  // The || also passes over empty names: first the known member, then the label on the card, then
  // "the captain".
  const byOther = memberIn(facts, move.decided.by)?.name || card.done.by_label || 'the captain';
  const decider = card.done.by_you ? 'you' : byOther;
  // The 0 for a missing limit never reaches the text: the limit is written only if isWithin holds,
  // and that needs a limit to be present.
  const limit = money0(move.captain_limit_minor ?? 0, currency);
  const isOwn = card.done.by_you && isWithin && move.state === 'applied';
  const decided = `${verbOf(move).toLowerCase()} by ${decider} at ${timeIn(move.decided.at, tz)}`;
  return joinPresent([lines, `${decided}${isOwn ? `, within your ${limit} limit` : ''}`]);
}

/**
 * A known member is described by their present role and department. For an unknown one the role
 * recorded with the ask is used as it stands.
 */
function askerWords({ asked }: Move, facts: MoveFacts): string {
  const member = memberIn(facts, asked.by);
  const role = member ? roleWords(member.role, member.dept, member.lead) : asked.role;
  return joinPresent([
    joinPresent([member?.name ?? 'Someone', role], ', '),
    dayTime(asked.at, facts.report.plan.time_zone),
  ]);
}

function verdictChip(move: Move) {
  return { text: verbOf(move), tone: move.state === 'applied' ? 'ok' : 'line' } as const;
}

/** What a card says once its move was decided there. */
function decidedStory(move: Move, decided: NonNullable<Move['decided']>, facts: MoveFacts) {
  const asker = memberIn(facts, move.asked.by)?.name;
  // Both ids are normalised first, as one person may be written in two ways. Someone who decides
  // their own move is not said to be told, and neither is an asker without a name.
  const isOwn = norm(move.asked.by) === norm(decided.by);
  return {
    chip: verdictChip(move),
    limit: null,
    told: asker && !isOwn ? `${asker} is told` : null,
    listed: joinPresent([verbOf(move), dayTime(decided.at, facts.report.plan.time_zone)]),
    elsewhere: null,
  };
}

/**
 * Used while the card does not count as decided. It returns the same keys as decidedStory, so the
 * view can read either without asking which it got.
 */
function openStory(card: InboxCard, move: Move, facts: MoveFacts, isWithin: boolean) {
  const { currency, time_zone: tz } = facts.report.plan;
  const { decided, state, captain_limit_minor: limit } = move;
  // The card still waits while the plan already holds a decision. The && chain ends in the decided
  // object itself, which lets the code below read its time and note.
  const isElsewhere = !card.done && state !== 'asked' && decided;
  const decider = memberIn(facts, decided?.by)?.name ?? 'the captain';
  const sub = isWithin ? 'Within it: the captain decides.' : 'Above it: the manager decides.';
  // "Within your limit" is said only where the card offers actions, so somebody who can merely
  // look on is not told of a limit as theirs.
  return {
    chip: card.actions.length > 0 && isWithin ? ({ text: 'Within your limit', tone: 'ok' } as const) : null,
    limit: isPresent(limit) ? { value: money0(limit, currency), sub } : null,
    told: null,
    listed: null,
    /** Someone else was quicker. */
    elsewhere: isElsewhere
      ? {
          chip: { ...verdictChip(move), text: `${verbOf(move)} by ${decider} · ${timeIn(decided.at, tz)}` },
          note: quoted(decided.note),
        }
      : null,
  };
}

export function moveStory(card: InboxCard, move: Move, facts: MoveFacts) {
  const { currency } = facts.report.plan;
  const { amount_minor, captain_limit_minor: limit, state } = move;
  // The limit itself is still within: 100,000 against 100,000 passes, 150,000 does not. Without a
  // limit the move never counts as within.
  const isWithin = isPresent(limit) && amount_minor <= limit;
  // Needs the card's word and the recorded decision together. If either is missing, openStory
  // tells the move.
  const decided = card.done && move.decided;
  const [from, to] = [lineIn(facts, move.from), lineIn(facts, move.to)];
  const isApplied = state === 'applied';
  // Both lines must be known, as half a move would not add up. A declined move changed nothing and
  // gets no figures.
  const lines =
    from && to && state !== 'declined'
      ? [changedLine(from, -amount_minor, isApplied, currency), changedLine(to, amount_minor, isApplied, currency)]
      : [];
  return {
    amount: money0(amount_minor, currency),
    lead: leadOf(card, move, facts, isWithin),
    reason: quoted(move.reason),
    asked: askerWords(move, facts),
    table: { title: decided ? 'The two lines, before → after' : 'The lines after this move', lines },
    given: alreadyGiven(move, facts, Boolean(decided)),
    ...(decided ? decidedStory(move, decided, facts) : openStory(card, move, facts, isWithin)),
  };
}
