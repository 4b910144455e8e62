/** What the move sheet offers, and what it says will become of a move. The core's answer decides; this only foretells it. */
import type { Tone } from '#pages/kit/tone';
import { bpOf } from '#shared/budget/engine/exact';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { routeMove, rulesOf, type StoredRules } from '#shared/budget/rules/approvals';
import { moveMonths, openMinor } from '#shared/budget/rules/move-months';
import { maxBy } from '#shared/collections';
import { roleWord } from '#shared/role-words';
import { capitalize, joinPresent } from '#shared/text';
import { dayLong, dayTime, monthName } from '#shared/written-days';
import type { YearContext } from '../frame/context';
import { mx, screenMoney0 } from '../words/money';
import { captainName, firstName, nameInRole, personName } from '../words/people';
import { deciderOf, isOwnMove, type Move } from './waiting-move';

/**
 * Limited to the fields this model reads, so callers can pass full report lines or smaller
 * objects.
 */
export type MoveLine = Pick<
  ReportLine,
  'qzid' | 'name' | 'head' | 'budget_minor' | 'monthly_minor' | 'spent_minor' | 'committed_minor' | 'delta_minor'
>;

export interface MovePreset {
  from?: string | null;
  to?: string | null;
  /** A move that was asked already, to follow or to decide. */
  move?: Move | null;
}

/** Who is at the sheet, and who else has a part in the move. */
export interface MoveScene {
  ccy: string;
  year: Pick<BudgetReport['plan'], 'fiscal_year' | 'start_month' | 'as_of'>;
  role: string;
  move: Move | null;
  /**
   * True when a move is open and it is not the viewer's own. It switches the sheet from following
   * a move to deciding it.
   */
  isDeciding: boolean;
  /** "Elena Marsh, captain" */
  askedBy: string;
  askedAt: string;
  names: Record<'asker' | 'manager' | 'captain', string>;
  /** Who decides the small moves: the captain unless given. */
  small?: 'captain' | 'manager';
  /** The company's own, once they are read. */
  rules?: StoredRules;
}

export interface Routing {
  tone: Tone;
  before?: string;
  verdict?: string;
  text?: string;
  /** What a captain whose move must wait could have done at once. */
  underLimit?: string;
}

export const WITHIN_LIMIT = 'Applied at once — within your limit';
export const CAPTAIN_TELLS = 'The manager and the heads of department of both lines are told.';

/**
 * Gathers names, role and limits into one plain object, so the functions below need no context for
 * them. It sets no `rules`; the sheet adds those later, and without them rulesOf is given
 * undefined.
 */
export function sceneOf(ctx: YearContext, move: Move | null): MoveScene {
  // With no move, or an asker whose name is unknown, the captain is assumed.
  const asker = personName(ctx, move?.asked.by) ?? 'The captain';
  return {
    ccy: ctx.ccy(),
    year: ctx.report.plan,
    role: ctx.st.role ?? 'crew',
    move,
    isDeciding: move !== null && !isOwnMove(ctx.st, move),
    askedBy: joinPresent([asker, move && roleWord(move.asked.role)], ', '),
    askedAt: move ? dayTime(move.asked.at, ctx.report.plan.time_zone) : '',
    names: { asker, manager: nameInRole(ctx, 'manager') ?? 'the manager', captain: captainName(ctx) ?? 'the captain' },
    small: deciderOf(ctx, 'captain') === 'manager' ? 'manager' : 'captain',
  };
}

export function stateLine(ctx: YearContext, { move, isDeciding, role, askedBy, askedAt }: MoveScene): string {
  const { fiscal_year, status, version, as_of, as_of_at, time_zone } = ctx.report.plan;
  const plan = `Budget ${fiscal_year} · ${capitalize(status)} v${version || 1}`;
  // Someone following their own move sees who asked and when. The rest see how fresh the figures
  // are and who they are themselves.
  if (move && !isDeciding) return `${plan} · ${askedBy} · ${askedAt}`;
  // A viewer without a known name can still be named through the role, but this is tried only for
  // the manager and the captain.
  const me = personName(ctx, ctx.st.me) ?? (role === 'manager' || role === 'captain' ? nameInRole(ctx, role) : null);
  const asOf = as_of_at ? dayTime(as_of_at, time_zone) : dayLong(as_of);
  return joinPresent([plan, `as of ${asOf}`, me && `${me}, ${roleWord(role)}`]);
}

export function leftOn({ budget_minor, spent_minor, committed_minor }: MoveLine): number {
  // Money committed counts as gone just like money spent: a budget of 1,000,000 with 300,000 spent
  // and 200,000 committed leaves 500,000. The result is negative for an overdrawn line.
  return budget_minor - spent_minor - committed_minor;
}

/** Of a line that has more left than can move, since some of it was budgeted for past months. */
export function movableWords(from: MoveLine, { ccy, year }: MoveScene): string | null {
  // What is open to move depends on the year and the monthly split, while leftOn looks at the
  // whole year. With 500,000 left but 350,000 open, the hint names 350,000; when the open sum is
  // not the smaller one, nothing is said.
  const open = openMinor({ ...year, monthly_minor: from.monthly_minor });
  return open < leftOn(from) ? `${mx(open, ccy)} can move` : null;
}

/** Unless told otherwise, from the line with the most to spare to the one projected furthest above its budget. */
export function presetLines(lines: readonly MoveLine[], preset: MovePreset): Record<'from' | 'to', string | undefined> {
  // Turns an id into itself only if the line is on offer, so a stale or unknown preset falls
  // through to the suggestions below.
  const offered = (qzid?: string | null) => lines.find((line) => line.qzid === qzid)?.qzid;
  // The lines of a move already asked take precedence over a preset given by the caller.
  const named = { from: offered(preset.move?.from ?? preset.from), to: offered(preset.move?.to ?? preset.to) };
  // The named source is excluded, so the suggested target cannot be the line the money comes from.
  const over = lines.filter((line) => line.delta_minor > 0 && line.qzid !== named.from);
  const to = named.to ?? maxBy(over, (line) => line.delta_minor)?.qzid;
  // `to` has to be settled first, since it is excluded here. A line qualifies as a source when it
  // is not projected above its budget and still has something left.
  const sparing = lines.filter((line) => line.qzid !== to && line.delta_minor <= 0 && leftOn(line) > 0);
  // The first line is the last resort on either side. With a single line both sides can therefore
  // name it, and the sheet refuses equal lines when sending.
  return { from: named.from ?? maxBy(sparing, leftOn)?.qzid ?? lines[0]?.qzid, to: to ?? lines[0]?.qzid };
}

function limitWords({ move, ccy, rules }: MoveScene, from: MoveLine | undefined): string {
  const { move_captain_minor, move_captain_bp } = rulesOf(rules);
  // The lower of a fixed sum and a share of the source line applies. If the rules gave 500,000 and
  // 1,000 basis points, a line of 1,200,000 would allow 120,000. Without a source only the fixed
  // sum is known.
  const ofLine = from ? Math.min(move_captain_minor, bpOf(from.budget_minor, move_captain_bp)) : move_captain_minor;
  // The limit stored with an asked move wins, so a later change of rules or budget does not alter
  // the explanation of why it waits.
  return screenMoney0(move?.captain_limit_minor ?? ofLine, ccy);
}

/** Without one, the manager decides every move, and no limit is spoken of. */
function hasCaptain({ small }: MoveScene): boolean {
  return small !== 'manager';
}

/** How a move that was asked stands. */
export function standingOf(scene: MoveScene, { rule, asked }: Move, from: MoveLine | undefined) {
  const { names, askedAt } = scene;
  const limit = limitWords(scene, from);
  // The manager's rule alone does not prove a limit was passed: where the manager decides the
  // small moves too, a head of department's move also lands there. Then only a captain's own move
  // is explained by the limit.
  const isAbove = rule === 'manager' && (hasCaptain(scene) || asked.role === 'captain');
  if (scene.isDeciding) {
    const why = isAbove
      ? `Above the captain’s ${limit} limit, so you decide`
      : `A head of department’s move: ${scene.small === 'manager' ? 'you decide' : 'the captain decides'}`;
    return { title: `As ${names.asker} filled it · ${askedAt}`, waiting: 'Waiting for you', why };
  }
  // The captain's rule names whoever decides small moves, which may be the manager.
  const decider = rule === 'captain' ? names[scene.small ?? 'captain'] : names.manager;
  // A fallback such as "the manager" is kept whole, because taking a first name from it would
  // leave a broken phrase.
  const called = decider.startsWith('the ') ? decider : firstName(decider);
  const above = isAbove ? ` (above the captain’s ${limit} limit)` : '';
  return {
    title: `As filled · ${askedAt}`,
    waiting: `Waiting for ${decider}`,
    why: `${names.asker} asked; ${called} decides${above}`,
  };
}

export function routingOf(scene: MoveScene, from: MoveLine | undefined, amount: number | null): Routing {
  const { move, role, names, ccy, year, rules } = scene;
  const limit = limitWords(scene, from);
  const rule = hasCaptain(scene) ? `Captain limit ${limit} · moves above it go to the manager. ` : '';
  // An empty or zero amount is not judged yet, so the box shows the general rule instead of an
  // error.
  if (!from || !amount) return { tone: 'neutral', text: `${rule}Every move is logged.` };

  // An asked move is routed by the role of the person who asked, not of the one now looking at it;
  // otherwise a manager would see the outcome of a move of their own.
  const route = routeMove({
    amount_minor: amount,
    from_budget_minor: from.budget_minor,
    from_left_minor: leftOn(from),
    by_role: move ? move.asked.role : role,
    rules,
  });
  // What is left on the line is checked before the monthly split, so the broader reason is given
  // when both would refuse.
  if (route.result === 'refused') {
    return { tone: 'bad', verdict: `${from.name} has ${screenMoney0(leftOn(from), ccy)} left — less than that.` };
  }
  const months = { ...year, monthly_minor: from.monthly_minor };
  // The amount is negative because money leaves the source. A line can have enough left for the
  // year and still fail here, when part of that was budgeted for months already past.
  if (moveMonths({ ...months, amount_minor: -amount }).refused) {
    return {
      tone: 'bad',
      verdict: `Only ${mx(openMinor(months), ccy)} can move out of ${from.name}.`,
      text: `That is its budget from ${monthName(year.as_of)} on, and past months stay.`,
    };
  }
  // Comes after both refusals, so a decider also learns that a waiting move no longer fits its
  // source line. It comes before the routing result, which describes the asker's side.
  if (scene.isDeciding) {
    return {
      tone: 'warn',
      before: `Asked by ${scene.askedBy} · ${scene.askedAt}`,
      verdict: 'Goes to you to decide',
      text: `${rule}${names.asker} is told when you decide; the heads of department of both lines are told when it is applied.`,
    };
  }
  if (route.result === 'applied') {
    return role === 'captain'
      ? { tone: 'ok', verdict: WITHIN_LIMIT, text: CAPTAIN_TELLS }
      : { tone: 'ok', verdict: 'Applied at once', text: 'The heads of department of both lines are told.' };
  }
  // When the route names the captain, the scene decides who really takes that part, the captain or
  // the manager. The result also serves as the key into `names` below.
  const approver = route.approver === 'captain' ? (scene.small ?? 'captain') : route.approver;
  return {
    tone: 'warn',
    verdict: `Goes to the ${approver} to decide`,
    text: `${rule}${capitalize(names[approver])} gets a push: “A budget move waits for you”.`,
    ...(role === 'captain' && { underLimit: `Under your limit (up to ${limit})` }),
  };
}
