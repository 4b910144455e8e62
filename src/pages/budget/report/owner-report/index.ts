/** The year's report to a yacht's owner: read here, sent by the manager, and saved by anyone. */
import { orRefusal } from '#pages/kit/answers';
import { VAT_WORDS } from '#shared/budget/words/states';
import { HOME_ZONE, zoneCity } from '#shared/zones';
import './owner-report.css';
import type { ServiceRead } from '#core/budget/service-reports/transport';
import { bridge } from '#pages/kit/bridge';
import type { ActDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { drawPage } from '#pages/kit/screens/hosts';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { loadingState } from '#pages/kit/states';
import { toast, toastError } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { BudgetReport, ReportTotals } from '#shared/budget/report/records';
import {
  type LineToNote,
  notesNeededWords,
  type OwnerReport,
  type ReportSend,
} from '#shared/budget/service-reports/owner-report';
import { joinPresent } from '#shared/text';
import { oneOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { WITHOUT_BANK } from '../../banners';
import { isViewOnly, type YearContext } from '../../frame/context';
import { back, backButton, setAside } from '../../frame/set-aside';
import { firstName, nameInRole } from '../../words/people';
import { actButton, header, splitAct, type Viewer, viewerOf } from '../frame';
import { m0, momentWords, note, readWords } from '../words';
import { marketCard, monthsCard, movesCard, type OwnersLine, overCard, yearCard } from './budget-cards';
import { apaCard, cashCard, chartersCard, reconciliationCard } from './cash-cards';

/**
 * Only the successful answer, so the functions that take it can use its data without testing `ok`
 * again.
 */
type ReportRead = Extract<ServiceRead<OwnerReport>, { ok: true }>;

const PLACE = zoneCity(HOME_ZONE);

/**
 * What the screen must know about its reader beyond the report. `lines` also decides the edition:
 * anything but null means the owner is reading, and an empty list still counts as that.
 */
export interface ReportReader {
  captain: string | null;
  owner: string | null;
  /** The lines of the budget, for the owner reading their own report; null for anyone else. */
  lines: readonly OwnersLine[] | null;
  /** The year by this Mac's own figures; null while it has none as new as the report. */
  here: Pick<ReportTotals, 'paid_minor' | 'incurred_minor' | 'ordered_minor'> | null;
}

/**
 * The words for a single note come from the caller, because the chip and the button's hint put it
 * differently. Three notes read as “3 notes missing” in both.
 */
function missingWords(count: number, one: string): string {
  return count === 1 ? one : `${count} notes missing`;
}

/**
 * The sign is tested before the state, so a line under its budget is never told as over. The
 * amount is absolute because the words already give the direction.
 */
function stateOf({ state, delta_minor }: LineToNote, ccy: string): string {
  const amount = m0(Math.abs(delta_minor), ccy);
  if (delta_minor < 0) return `Under by ${amount}`;
  if (state === 'over_once_paid') return `Over by ${amount} once paid`;
  return state === 'will_be_over' ? `Will be over by ${amount}` : `Over by ${amount}`;
}

/** What the sending waits for. */
function notesBlocks(send: ReportSend, ccy: string, { admin, role }: Viewer, reader: ReportReader) {
  const { needs_note: lines, words, can_send, sent } = send;
  if (lines.length === 0) return [];
  const said = words ?? notesNeededWords(lines.map(({ name }) => name));
  // The owner is told first and separately: they can't write the notes, so they get an explanation
  // without rows to open, and nothing once the report has been sent.
  if (reader.lines) {
    if (sent) return [];
    const written = `The manager sends the report once the captain has written ${lines.length === 1 ? 'it' : 'them'}`;
    const text = `${said} ${written}; you can read it now, and it also reaches you by e-mail when it is sent.`;
    return [{ k: 'banner', tone: 'warn', title: 'Not sent yet', text }] satisfies ScreenBlock[];
  }
  // If the service allows the sending, lines that lack a note don't hold it up and no block is
  // shown.
  if (can_send) return [];
  // One line gives “the note”, two give “both notes”, and from three on the index is past the end,
  // so it falls back to “the notes”. Zero lines have already returned above.
  const notes = ['the note', 'both notes'][lines.length - 1] ?? 'the notes';
  const captain = firstName(reader.captain ?? '') || 'the captain';
  // A viewer in the owner's role is addressed directly even in this edition; anyone else reads the
  // owner's first name, or “The owner” if there is none.
  const [owner, them] = role === 'owner' ? ['You', 'you'] : [firstName(reader.owner ?? '') || 'The owner', 'them'];
  const mailed = `can read it already; when it is sent it also reaches ${them} by e-mail.`;
  const rows = lines.map((line) => ({
    title: joinPresent([line.name, line.head]),
    sub: `${stateOf(line, ccy)} · Note needed`,
    right: 'Open the line',
    act: `line:${line.line}`,
  }));
  return [
    { k: 'banner', tone: 'bad', title: said, chip: { text: 'Refused · 2887', tone: 'bad' } },
    {
      k: 'card',
      title: 'Send · what is missing',
      body: [
        { k: 'rows', rows },
        note(
          `${admin ? 'You send' : 'The manager sends'} the report once ${captain} has written ${notes}. ${owner} ${mailed}`,
        ),
      ],
    },
  ] satisfies ScreenBlock[];
}

/**
 * What the service still counts as committed, though this Mac has found its payment: it ties a bill only to a payment of its very sum,
 * and an order only to its bills. Where the two have other payments, one of them has still to hear of some. The crew's pay is committed,
 * too, and not everybody's Mac has it.
 */
function countedTwice({ sections: { year } }: OwnerReport, { seesPay }: Viewer, here: ReportReader['here']): number {
  // The two sides can be compared only when they agree on what is paid. If the sums differ, or
  // this Mac has no figures, the rest proves nothing and the answer is zero.
  if (!seesPay || here?.paid_minor !== year.paid_minor) return 0;
  // With 50,000 committed at the service, and 30,000 incurred and 15,000 ordered here, 5,000 seems
  // to be paid already. When this Mac knows of more commitments than the service, the result would
  // be negative, so it stops at zero.
  return Math.max(0, year.committed_minor - here.incurred_minor - here.ordered_minor);
}

function paidBlocks(report: OwnerReport, ccy: string, viewer: Viewer, { here }: ReportReader): ScreenBlock[] {
  const twice = countedTwice(report, viewer, here);
  // A difference of 99 minor units or less isn't worth a banner.
  if (twice < 100) return [];
  const title = `${m0(twice, ccy)} of what is committed seems to be paid already`;
  const text = `This Mac has found the payments. ${SERVICE_NAME} hasn’t, so the report counts them twice, also when it is sent.`;
  return [{ k: 'banner', tone: 'warn', title, text }];
}

/**
 * An empty `as_of_day_words` falls back to the day of the moment itself, as a missing one does. A
 * report without a basis is told as paid.
 */
function builtWords({ as_of_at, as_of_day_words, basis, yacht }: OwnerReport): string {
  const { day, time } = momentWords(as_of_at);
  const asOf = `as of ${as_of_day_words || day}, ${time} ${PLACE}`;
  const money = `basis ${basis ?? 'paid'} (${yacht}’s setting), committed shown apart`;
  return `Built on demand · ${asOf} · ${money} · ${VAT_WORDS} · guest preference data is never in it`;
}

/**
 * Sending needs both the service's leave and an admin. Anyone else always gets the hint about who
 * sends it, and an admin is told how many notes are missing. The owner's edition has no Send at
 * all, only the files.
 */
function actsOf({ can_send, needs_note }: ReportSend, { admin }: Viewer, isOwner: boolean): ActDecl[] {
  const missing = can_send ? undefined : missingWords(needs_note.length, 'A note missing');
  const hint = admin ? missing : 'The manager or the owner sends it';
  const send = { id: 'send', label: 'Send', primary: true, disabled: !can_send || !admin, hint };
  const files = [
    { id: 'pdf', label: 'Download PDF' },
    { id: 'csv', label: 'CSV' },
  ];
  return isOwner ? files : [send, ...files];
}

/**
 * Turns the report into a screen without reading or drawing anything, so the same arguments give
 * the same blocks. What holds the sending up comes first, then how the report was built, then a
 * warning of money counted twice, and the cards last.
 */
export function ownerReportScreen(report: OwnerReport, viewer: Viewer, reader: ReportReader): ScreenRecord {
  const { send, sections, fiscal_year, as_of_at } = report;
  const { charters, cash, apa, reconciliation, moves, market, by_month } = sections;
  const ccy = report.currency ?? 'EUR';
  const isOwner = reader.lines !== null;
  const missing = send.needs_note.length;
  const chips = [
    send.sent
      ? { text: `Sent ${dayLong(send.sent.at.slice(0, 10))}`, tone: 'good' }
      : { text: 'Not sent yet', tone: 'mute' },
    ...(missing > 0 ? [{ text: missingWords(missing, 'One note missing'), tone: 'warn' }] : []),
  ];
  // The order here is the order on the screen. Sections that are absent or have no lines leave an
  // empty value, which is filtered out below. The numbers are fixed in the cards' titles, so a
  // missing card leaves a gap and the others keep theirs.
  const cards: (ScreenBlock | null | undefined | false)[] = [
    yearCard(report, ccy),
    overCard(report, ccy),
    charters && chartersCard(charters, ccy),
    cash && cashCard(cash, ccy, as_of_at),
    apa && apaCard(apa, ccy, isOwner),
    reconciliation && reconciliationCard(reconciliation, apa, ccy),
    moves && movesCard(moves, ccy),
    market && market.rows.length > 0 && marketCard(market, fiscal_year, ccy, isOwner),
    by_month && by_month.lines.length > 0 && monthsCard(by_month, ccy, reader.lines),
  ];
  return {
    title: report.title || 'Owner report',
    crumbs: ['Budget', 'Owner report'],
    chips,
    acts: actsOf(send, viewer, isOwner),
    blocks: [
      ...notesBlocks(send, ccy, viewer, reader),
      note(builtWords(report)),
      ...paidBlocks(report, ccy, viewer, reader),
      ...cards.filter((card) => !!card),
    ],
  };
}

/**
 * Splitting on both kinds of slash leaves the file's name on any platform: `/a/b/report.pdf` is
 * told as `report.pdf`. An answer that is good but has no path says nothing.
 */
async function save({ mcId, fy }: YearContext, format: 'pdf' | 'csv'): Promise<void> {
  const saved = await bridge.p3ReportFile(mcId, fy, format);
  if (!saved.ok) toastError(saved.error);
  else if (saved.data.path) toast(`Saved ${saved.data.path.split(/[\\/]/).at(-1)}`);
}

/**
 * Shows the loading state, then `load` reads the viewer, the report and this Mac's own year, and
 * `draw` builds the page from the three. Sending goes through `load` again, so the page shows the
 * service's new state and not a guess. The functions within share `host` and `refusal`.
 */
export async function openOwnerReport(ctx: YearContext): Promise<void> {
  const { mcId, fy, report: budget, s } = ctx;
  // Being view-only is what picks the owner's edition, here and in `draw`.
  const isOwner = isViewOnly(ctx);
  const host = setAside(ctx, openOwnerReport);
  // Kept outside `draw` because a sending is followed by a fresh load, and the reason has to
  // outlast it to be shown on the new page.
  let refusal: string | null = null;

  /** The report is of the whole year on its own basis, whatever the budget's filters show. */
  async function wholeYear({ data, offline }: ReportRead, viewer: Viewer): Promise<BudgetReport | null> {
    const options = { basis: oneOf(data.basis, ['paid', 'incurred']), season: 'all' };
    // A failed read becomes null, so the report can still be shown without this Mac's figures.
    const read = () => bridge.budget2Report(mcId, fy, options).catch(() => null);
    const whole = await read();
    // The second read is made only when online and when the two sides disagree. Otherwise the
    // first one stands and the log isn't fetched.
    if (offline || countedTwice(data, viewer, whole?.totals ?? null) === 0) return whole;
    // What a colleague has just approved is committed too, and this Mac may still have to hear of it.
    await bridge.syncLogNow(mcId).catch(() => null);
    // Not compared again here: a difference that remains after this is what the banner about
    // double counting tells.
    return read();
  }

  function draw({ data: report, at, offline }: ReportRead, viewer: Viewer, whole: BudgetReport | null): void {
    const read = readWords(at, offline);
    // An owner whose own read failed gets an empty list and not null, since null would turn the
    // page into the manager's edition. Offline, `here` is null, which also keeps the
    // double-counting banner away.
    const reader = {
      captain: nameInRole(ctx, 'captain'),
      owner: nameInRole(ctx, 'owner'),
      lines: isOwner ? (whole?.lines ?? []) : null,
      here: offline ? null : (whole?.totals ?? null),
    };
    const screen = ownerReportScreen(report, viewer, reader);
    const told: ScreenBlock[] = [
      ...(refusal ? [{ k: 'banner', tone: 'bad', title: refusal } as const] : []),
      ...(ctx.st.withoutBank ? [{ k: 'banner', ...WITHOUT_BANK } as const] : []),
    ];
    // One handler serves both the header's buttons and the rows in the cards. Whatever isn't one
    // of the four named actions is taken as a line, with its id after the colon.
    const on = (act: string) => {
      const [kind, id] = splitAct(act);
      if (kind === 'pdf' || kind === 'csv') return save(ctx, kind);
      if (kind === 'send') return send();
      if (kind === 'cash') return back(ctx, 'cash');
      // The line's bucket in the budget decides which tab opens. An id that the budget doesn't
      // hold goes to the planned tab.
      const isOperational = budget.lines.some(({ qzid, bucket }) => qzid === id && bucket === 'operational');
      return back(ctx, isOperational ? 'operational' : 'planned', { line: id });
    };
    const acts = (screen.acts ?? []).map((act) => actButton(act, on));
    header(s, screen, read, load, [backButton(ctx), ...acts]);
    const source = isOwner ? `From ${SERVICE_NAME}` : 'From this Mac’s log';
    drawPage(host, { blocks: [...told, ...screen.blocks] }, { vals: {}, on }, joinPresent([source, read]));
  }

  async function send(): Promise<void> {
    const message = 'The owner gets it with the figures as they are now. It can’t be sent again until tomorrow.';
    if (!(await confirmSheet({ title: 'Send the owner report?', message, confirmLabel: 'Send it' }))) return;
    const answer = await bridge.p3ReportSend(mcId, fy);
    // Set before `load`, because `draw` reads it to put the refusal at the top. A sending that
    // succeeds clears an earlier one.
    refusal = answer.ok ? null : answer.error;
    if (answer.ok) toast('Owner report sent');
    await load();
    // Only after the load, when the banner has been drawn; the Send button may be far from it.
    if (refusal) host.scrollIntoView();
  }

  async function load(): Promise<void> {
    // These two don't depend on each other and run together. The whole year has to wait for both,
    // as it takes the report's basis and the viewer's rights.
    const [viewer, answer] = await Promise.all([viewerOf(mcId), orRefusal(bridge.p3Report(mcId, fy))]);
    const whole = answer.ok ? await wholeYear(answer, viewer) : null;
    // The reader may have left while the answers were on their way. Going on would put this
    // report's header over the screen they are on now.
    if (!host.isConnected) return;
    if (answer.ok) return draw(answer, viewer, whole);
    header(s, { title: 'Owner report', crumbs: ['Budget', 'Owner report'], blocks: [] }, '', load, [backButton(ctx)]);
    const banner = {
      k: 'banner',
      tone: 'warn',
      title: 'The owner report could not be built',
      text: answer.error,
    } as const;
    drawPage(host, { blocks: [banner] }, { vals: {}, on: load });
  }

  host.append(loadingState('Building the owner report…'));
  await load();
}
