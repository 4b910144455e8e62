/** What needs someone today, who should act, and the one thing to do about it. */
import { Check } from 'lucide';
import { wholeMoney } from '#pages/charts/words';
import { avatar, iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { runAction } from '#pages/kit/button';
import { figureStrip } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { onEscapeKey, textInput } from '#pages/kit/field';
import { repaint } from '#pages/kit/repaint';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { type Member, peopleListOf } from '#pages/people/members';
import { SERVICE_NAME } from '#shared/addresses';
import { sumBy } from '#shared/collections';
import { COMPANY_THREAD } from '#shared/company/thread';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { card, cardHead, mark, opening } from '../blocks/pieces';
import { isArriving, NOT_KNOWN_YET } from '../frame/arrivals';
import { homeButton } from '../frame/header';
import { openOwnersPayments } from '../frame/payments';
import { postCompanyNote } from '../frame/people';
import { paidThisWeek } from '../rules/money';
import { firstNameOf, initials } from '../rules/words';
import type { FleetCompany } from './company';
import { type FleetRow, reminderText, teamSummary } from './rows';
import { type Who, whoFrom } from './who';

const SHOWN = 8;

/** The module that a row opens. */
const WHERE: Record<Exclude<FleetRow['kind'], 'receipts' | 'owner'>, string> = {
  bank: 'bank',
  budget: 'budget',
  renewal: 'company',
  payroll: 'payroll',
};

function openNeed({ kind, mcId }: FleetRow): unknown {
  if (kind === 'receipts') return openBanking(mcId, { filter: { direction: 'out', compliance: 'undocumented' } });
  return kind === 'owner' ? openOwnersPayments(mcId) : navigate({ mcId, module: WHERE[kind] });
}

interface NeedsOptions {
  companies: readonly FleetCompany[];
  /** The main currency of the home. */
  main: string | null;
  /** The name and the uid of the person who looks. */
  person: string | null;
  ownUid: string | null;
  signal: AbortSignal;
}

/** The people's names follow as soon as the companies have told them. */
export function needsCard(rows: readonly FleetRow[], options: NeedsOptions): HTMLElement {
  const title = 'Needs someone today';
  const element = card('fh-needs', title);
  const members = new Map<number, readonly Member[] | null>();

  function paintNeeds(): void {
    const more = rows.length - SHOWN;
    const lines = rows.slice(0, SHOWN).map((row, place) => {
      const who = whoFrom(row, members.get(row.mcId) ?? null, options.ownUid);
      return needRow(row, { who, place, person: options.person, repaint: paintNeeds });
    });
    repaint(
      element,
      cardHead(title, 'who should act, and the one thing to do'),
      rows.length > 0 ? el('ul', { class: 'fh-rows' }, lines) : nothingListed(options),
      more > 0 && el('p', { class: 'k-muted' }, `${more} more — each company’s own tab has them.`),
      rows.length > 0 &&
        el(
          'p',
          { class: 'hb-note' },
          `A reminder is a note on the company’s thread on ${SERVICE_NAME} — the person sees it in their app.`,
        ),
    );
  }

  async function readMembers(): Promise<void> {
    const asked = options.companies.filter(({ mcId }) =>
      rows.some((row) => row.mcId === mcId && row.whoRole !== 'you'),
    );
    const reads = asked.map(async ({ mcId, companyUid }) => {
      const answer = companyUid ? await bridge.peopleCall('list', companyUid).catch(() => null) : null;
      members.set(mcId, answer?.ok ? peopleListOf(answer.data).members : null);
    });
    await Promise.all(reads);
    // A name that is being typed is worth more than those that have arrived.
    if (!options.signal.aborted && !element.querySelector('input')) paintNeeds();
  }

  paintNeeds();
  void readMembers();
  return element;
}

interface RowOptions {
  who: Who;
  place: number;
  person: string | null;
  repaint: () => void;
}

function needRow(row: FleetRow, options: RowOptions): HTMLElement {
  const { company, title, sub } = row;
  const { who, person } = options;
  const whoBox = el('div', { class: 'fh-who' }, whoWords(who.label, who.role, initials(who.isYou ? person : who.name)));
  const line = el(
    'li',
    {},
    mark('open'),
    el(
      'div',
      { class: 'fh-what' },
      el('span', { class: 'k-muted' }, company),
      el('b', {}, title),
      el('span', { class: 'k-muted' }, sub),
    ),
    whoBox,
    actionFor(row, options, whoBox),
  );
  return opening(line, `${title} — ${company}`, () => openNeed(row));
}

export function whoWords(label: string, role: string, letters: string): Content {
  return [
    avatar(label, { letters, size: 24 }),
    el('div', {}, el('span', {}, label), role && el('span', { class: 'k-muted' }, role)),
  ];
}

function actionFor(row: FleetRow, options: RowOptions, whoBox: HTMLElement): HTMLElement {
  const { kind, mcId, company } = row;
  const { who, place } = options;
  const firstName = firstNameOf(who.name);
  const small = (label: string, onClick: () => unknown) => homeButton(label, { small: true, onClick });
  if (kind === 'budget') return small('Open the budget', () => navigate({ mcId, module: 'budget' }));
  if (kind === 'payroll') return small('Open payroll', () => navigate({ mcId, module: 'payroll' }));
  if (kind === 'renewal') {
    const control = small('Assign', () => showAssignField(row, options, whoBox, control));
    control.dataset.key = `assign-${place}`;
    return control;
  }
  if (who.isYou) return small('Open', () => openNeed(row));
  const done = firstName ? `${firstName} will see it in ${company}` : `Sent to ${company}`;
  const label = joinPresent([kind === 'owner' ? 'Nudge' : 'Remind', firstName], ' ');
  return small(label, () => postCompanyNote(mcId, reminderText(row, who.name), done));
}

function showAssignField(
  row: FleetRow,
  { who, place, repaint: close }: RowOptions,
  whoBox: HTMLElement,
  opener: HTMLElement,
): void {
  const label = 'Who takes it?';
  const assign = homeButton('Assign', { kind: 'pri', small: true, onClick: save });
  const input = textInput({
    value: who.name ?? '',
    label,
    placeholder: label,
    // The focus returns to the row's button, which has the same key.
    attributes: { 'data-key': `assign-${place}` },
    onEnter: () => void runAction(assign, save),
  });
  async function save(): Promise<void> {
    const name = input.value.trim();
    if (!name) return input.focus();
    const done = `${name} has it — the note is on ${row.company}`;
    if (!(await postCompanyNote(row.mcId, reminderText(row, name), done))) return;
    fill(whoBox, name);
    opener.hidden = false;
  }
  onEscapeKey(input, close);
  fill(whoBox, input, assign);
  opener.hidden = true;
  input.focus();
}

function nothingListed(options: NeedsOptions): HTMLElement {
  if (!options.companies.some(isArriving)) return nobody(options);
  return emptyState({ text: NOT_KNOWN_YET, compact: true });
}

function nobody({ companies, main }: NeedsOptions): HTMLElement {
  const extras = companies.flatMap(({ extra }) => extra ?? []);
  const { count, sum } = paidThisWeek(extras, main);
  const paid = `${plural(count, 'payment')} · ${plural(companies.length, 'company', 'companies')}`;
  const weekly = (countOf: (week: (typeof extras)[number]['week']) => number) =>
    String(sumBy(extras, ({ week }) => countOf(week)));
  return el(
    'div',
    { class: 'fh-nobody' },
    iconTile(Check, { tone: 'ok', size: 40 }),
    el('b', {}, 'Nobody needs to act today'),
    el(
      'p',
      { class: 'k-muted' },
      'Every bank answered, nothing waits for an owner, no budget is over and no certificate ends within 30 days.',
    ),
    figureStrip([
      { label: 'PAID THIS WEEK', value: sum ? wholeMoney(sum.amount, sum.currency) : '—', note: paid },
      { label: 'FILED THIS WEEK', value: weekly(({ filed }) => filed), note: 'documents with their payment' },
      { label: 'DECIDED BY OWNERS', value: weekly(({ decided }) => decided), note: 'this week' },
    ]),
  );
}

/** Sends each company's people what it needs today, and says how many it reached. */
export async function sendSummary(rows: readonly FleetRow[], now: number): Promise<void> {
  const companies = [...Map.groupBy(rows, ({ mcId }) => mcId)];
  const count = companies.length;
  const isSure = await confirmSheet({
    title: 'Send the team a summary?',
    message: `Each of ${count} ${pluralWord(count, 'company gets', 'companies get')} a note with its own items today — its people see it in Tolvik.`,
    confirmLabel: 'Send',
  });
  if (!isSure) return;
  let sent = 0;
  for (const [mcId, own] of companies) {
    const summary = teamSummary(own[0]?.company ?? '', own, now);
    const isSent = await bridge.notesAdd(mcId, COMPANY_THREAD, summary).then(
      () => true,
      () => false,
    );
    if (isSent) sent++;
  }
  if (sent === count) toast(`Summary sent to ${plural(sent, 'company', 'companies')}`);
  else toast(`Sent to ${sent} of ${count} companies — try the others again`, { tone: 'error' });
}
