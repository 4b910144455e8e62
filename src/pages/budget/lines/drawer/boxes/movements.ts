/** The latest money that landed on a line, with the charterers' and the reserve's kept apart. */
import { Banknote, ClipboardList, CreditCard, File, Landmark, ReceiptText, Users } from 'lucide';
import { amountText } from '#pages/kit/amount';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { strong, truncated } from '#pages/kit/text';
import { NETWORK_DOMAIN } from '#shared/addresses';
import type { ReportLine } from '#shared/budget/report/records';
import { plural } from '#shared/text';
import { text } from '#shared/values';
import { isViewOnly, type YearContext } from '../../../frame/context';
import { keptRead, whenRead } from '../../../frame/kept-reads';
import { bodyOf } from '../../../frame/plan-lines';
import { note } from '../../../parts/text';
import { yearSoFar } from '../../../words/days';
import { screenMoney0, screenMoney2 } from '../../../words/money';
import {
  type CharterWeeks,
  type Movement,
  type MovementKind,
  movementDetail,
  movementsDigest,
  partsWords,
  placeInBanking,
  SOURCE_LABELS,
  sourceOf,
} from '../movement-words';
import { box } from './box';

type Digest = ReturnType<typeof movementsDigest>;

/**
 * The Record type makes the compiler ask for an icon whenever a movement kind is added.
 */
const SOURCE_ICON: Record<MovementKind, Icon> = {
  bank: Landmark,
  card: CreditCard,
  cash: Banknote,
  bill: ReceiptText,
  payroll: Users,
  order: ClipboardList,
  other: File,
};

/**
 * Keyed by the digest's fund names, which fundGroup looks up directly, so a new fund needs its
 * entry here. The words tell why its total does not agree with the line's paid figure.
 */
const FUNDS = {
  apa: { name: 'APA', words: 'The charterers’ money, kept apart: not in this line’s paid.' },
  reserve: { name: 'reserve', words: 'Paid from the refit & survey reserve: not in this line’s paid.' },
};

/** Null when they could not be read. */
const movementsOf = keptRead(({ mcId, fy }, line: string) =>
  bridge.budget2Movements(mcId, fy, line).then(movementsDigest, () => null),
);

/**
 * One kind chooses both the picture and the title, so the hover text cannot disagree with the
 * icon.
 */
function sourceIcon(movement: Movement): HTMLElement {
  const kind = sourceOf(movement);
  const tile = iconTile(SOURCE_ICON[kind], { size: 28 });
  tile.title = SOURCE_LABELS[kind];
  return tile;
}

/**
 * Amounts are written in the currency of the year, to the cent. The second line of the subtitle
 * appears only for a movement that carries parts.
 */
function moveRow(ctx: YearContext, movement: Movement, weeks: CharterWeeks): HTMLElement {
  const ccy = ctx.ccy();
  const { what, parts, amount_minor } = movement;
  return listRow({
    start: sourceIcon(movement),
    title: truncated(what),
    subtitle: [movementDetail(movement, weeks, ctx.report.plan), parts && el('div', {}, partsWords(parts, ccy, weeks))],
    end: amountText(screenMoney2(amount_minor, ccy)),
  });
}

function movementList(ctx: YearContext, movements: readonly Movement[]): HTMLElement {
  // With no charters in ctx the map is simply empty. The rows get it to name charters by their id,
  // and a charter whose name is blank is called "a charter". It is built once for the list rather
  // than for each row.
  const charters = ctx.charters?.charters ?? [];
  const weeks = new Map(charters.map(({ period }) => [text(period.qzid), text(period.name) || 'a charter']));
  return list(movements.map((movement) => moveRow(ctx, movement, weeks)));
}

/**
 * The heading uses the fund's own count and total, not sums over the rows drawn below it. The
 * closing note tells how many more there are and is left out at 0.
 */
function fundGroup(ctx: YearContext, { fund, count, total, listed, more }: Digest['funds'][number]): HTMLElement {
  const { name, words } = FUNDS[fund];
  return el(
    'div',
    { class: 'b2-fund' },
    row(
      { justify: 'space-between' },
      `From the ${name} · ${plural(count, 'movement')}`,
      strong(screenMoney2(total, ctx.ccy())),
    ),
    note(words),
    movementList(ctx, listed),
    more > 0 && note(`and ${more} more from the ${name}`),
  );
}

function nothingListedWords(ctx: YearContext, line: ReportLine, { funds }: Digest): string {
  // Money on the line with nothing listed means the listing fell short, so the amount is named
  // instead of claiming that nothing landed. With 120000 spent and 30000 committed, the sentence
  // speaks of 150000 minor units. Only a sum of exactly 0 goes on to the two sentences below,
  // where the presence of a fund decides whether the owner's money is singled out.
  const onLine = line.spent_minor + line.committed_minor;
  if (onLine !== 0)
    return `${screenMoney0(onLine, ctx.ccy())} is on this line, but its movements could not be listed here.`;
  return funds.length > 0 ? 'None of the owner’s money has landed here yet.' : 'No money has landed here yet.';
}

/**
 * The label names the category if there is one, then the search, then the year's payments. The
 * same two values are passed to the ledger, with outgoing money of the year so far, so the label
 * and the filter agree.
 */
function bankingLink(ctx: YearContext, { qzid, head }: ReportLine): HTMLElement {
  const { category, search } = placeInBanking(head, bodyOf(ctx, qzid));
  return linkButton(`Open ${category ?? search ?? 'the year’s payments'} in Banking`, () =>
    ctx.toLedger({ ...yearSoFar(ctx.report.plan), direction: 'out', category, search }),
  );
}

/**
 * The line's own movements come first and each fund follows in its own group. The sentence about
 * an empty list looks at the own movements alone, so it can stand below a fund that does have
 * rows.
 */
function listedBox(ctx: YearContext, line: ReportLine, digest: Digest): HTMLElement {
  const { title, listed, funds, inBanking } = digest;
  return box(
    title,
    listed.length > 0 && movementList(ctx, listed),
    funds.map((fund) => fundGroup(ctx, fund)),
    listed.length === 0 && note(nothingListedWords(ctx, line, digest)),
    inBanking && bankingLink(ctx, line),
  );
}

/**
 * Without the right to read the ledger, no read is started: the box shows the count that the
 * report already carries, and one of two reasons. Otherwise a place is returned at once and drawn
 * over when the digest comes.
 */
export function movementsBox(ctx: YearContext, line: ReportLine): HTMLElement {
  if (!ctx.st.can.txn) {
    const why = isViewOnly(ctx) ? `The movements open on ${NETWORK_DOMAIN}.` : 'Your role does not read the ledger.';
    return box(`Money on this line · ${line.movements}`, note(why));
  }
  const place = el('div');
  // Redraws the whole box, not just its content, because the title comes from the digest. A null
  // digest is a failed read, which is told apart from a digest with nothing in it.
  const draw = (digest: Digest | null) =>
    fill(
      place,
      digest ? listedBox(ctx, line, digest) : box('Money on this line', note('Could not read the movements.')),
    );
  // The waiting box takes its count from the report, so there is a number in the heading before
  // the read is done.
  whenRead(ctx, place, movementsOf(ctx, line.qzid), draw, box(`Movements · ${line.movements}`, note('Reading…')));
  return place;
}
