/** The two pages of a personal account that look outward at the person's companies. */
import { Building2, HandCoins } from 'lucide';
import { type MyCompany, myCompaniesModel } from '#pages/account/identity/personal-model';
import { allAccess } from '#pages/companies/access';
import { amountText } from '#pages/kit/amount';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import { chip, statusDot } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { page, row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { uiLog } from '#pages/kit/ui-log';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { plural } from '#shared/text';
import { record, records, text } from '#shared/values';
import { type OwedCompany, type OwedModel, owedModel } from './owed';

/**
 * The answer code that `ask` reports as `off`: the feature is not available, so trying again is
 * not offered.
 */
const PERSONAL_OFF = 2840;

/**
 * `off` tells a feature that is not switched on from a read that failed. `showPage` offers “Try
 * again” only for the second.
 */
type Answer<Model> = { ok: true; v: Model } | { ok: false; words: string; off: boolean };
/**
 * `managedClientId` is null when the answer has no number for the company, and its row then has no
 * “Open” button.
 */
type CompanyRow = MyCompany & { managedClientId: number | null };

/**
 * Reads one personal operation and shapes its data with `model`. A rejected bridge call is turned
 * into the same form as a refusal, so callers handle both through `ok`.
 */
export async function ask<Model>(
  operation: 'owedToMe' | 'myCompanies',
  model: (data: unknown) => Model,
): Promise<Answer<Model>> {
  // The code is null here, so a broken call can never be taken for the feature being off.
  const answer = await bridge
    .personalCall(operation)
    .catch((error) => ({ ok: false, error: ipcErrorText(error, 'No answer'), code: null }) as const);
  if (answer.ok) return { ok: true, v: model(record(answer).data) };
  // Returned before the log line, because this is an expected state and not a failed read.
  if (answer.code === PERSONAL_OFF) return { ok: false, words: 'Personal accounts aren’t switched on yet.', off: true };
  uiLog('personal', `${operation} not read — ${answer.error}`);
  return { ok: false, words: answer.error, off: false };
}

/**
 * Takes the place of the page's main block when there is nothing to draw. Without `retry` the
 * sentence stands alone, with no button.
 */
function notice(words: string, retry?: () => unknown): HTMLElement {
  const actions = retry && button('Try again', { onClick: retry });
  return el('div', { role: 'status' }, card({}, emptyState({ text: words, actions, compact: true })));
}

/**
 * What `showPage` needs for one page. `read` is a function and not a promise, so that each retry
 * asks afresh.
 */
interface PersonalPage<Model> {
  reading: string;
  read: () => Promise<Answer<Model>>;
  draw: (model: Model) => Content;
  /**
   * Stands under the main block, also when the read failed.
   */
  below?: Content;
}

/**
 * Goes from loading to either the drawn model or a notice. A retry runs the whole function again
 * with the same signal, so the loading state returns first.
 */
async function showPage<Model>(root: HTMLElement, signal: AbortSignal, shown: PersonalPage<Model>): Promise<void> {
  fill(root, loadingState(shown.reading));
  const answer = await shown.read();
  // The screen may have closed during the read; its root must not be filled after that.
  if (signal.aborted) return;
  const retry = () => showPage(root, signal, shown);
  const block = answer.ok ? shown.draw(answer.v) : notice(answer.words, answer.off ? undefined : retry);
  fill(root, page({}, block, shown.below));
}

function openCompany(mcId: number): void {
  navigate({ mcId, module: 'dashboard' });
}

/**
 * Only the stored uid is put in lower case, so `uid` must already arrive that way. A company
 * without a client id on this Mac gets a toast instead of a page.
 */
function openByUid(uid: string): void {
  const mcId = allAccess().find(({ companyUid }) => companyUid.toLowerCase() === uid)?.managedClientId;
  if (mcId) openCompany(mcId);
  else toast('That company is not on this Mac.');
}

export function mountIncome(surface: Surface, { signal }: Pick<MountContext, 'signal'>): Promise<void> {
  surface.setTitle('Income');
  return showPage(surface.root, signal, {
    reading: 'Reading what your companies owe you…',
    // Passing the model function lets `ask` return an `OwedModel`, and `draw` never sees raw data.
    read: () => ask('owedToMe', owedModel),
    draw: (model) => owedBlock(model, { open: openByUid }),
    below: card({ title: 'Payslips' }, muted('Your payslips are kept by the company that pays you.')),
  });
}

/**
 * Draws the totals first and then a card for each company. `open` is optional: without it the
 * company names are plain text and lead nowhere.
 */
export function owedBlock(
  { companies, owing, totals, empty }: OwedModel,
  { open }: { open?: (uid: string) => void } = {},
): HTMLElement {
  // Built in any case, but shown only when `owing` is not 0.
  const from = `From ${plural(owing, 'company', 'companies')} — your own money spent for them, until they pay it back.`;
  const head = row(
    { gap: 8, align: 'start', wrap: true },
    figure({
      label: 'Owed to me',
      value: totals.owedText || '—',
      note: owing === 0 ? 'Nothing is owed to you right now.' : from,
      large: true,
    }),
    totals.heldText &&
      figure({ label: 'You hold for them', value: totals.heldText, note: 'cash advances not brought back yet' }),
  );
  const nothing =
    'Receipts you pay with your own money, reimbursements you ask for in To Pay and cash advances you take appear here, per company, until they are settled.';
  // The model's `empty` flag chooses between the explanation and the cards. It is separate from
  // `owing`, so someone who owes cash back can see cards while nothing is owed to them.
  return stack(
    { gap: 4 },
    card({}, head),
    empty ? emptyState({ icon: HandCoins, text: nothing }) : companies.map((company) => owingCard(company, open)),
  );
}

function owingCard({ uid, name, owedText, heldText, items }: OwedCompany, open?: (uid: string) => void): HTMLElement {
  // Cash the person holds and money owed to them share one list, and only the dot at the start
  // tells them apart.
  const lines = items.map((item) =>
    listRow({
      start: item.held ? statusDot('neutral', 'Cash you hold') : statusDot('accent', 'Owed to you'),
      title: item.what,
      subtitle: item.sub,
      end: amountText(item.amountText),
    }),
  );
  // A company can have amounts without lines. The card then says so and keeps its padding, as
  // `flush` is meant for a list.
  return card(
    {
      title: open ? linkButton(name, () => open(uid), { title: `Open ${name}` }) : name,
      chips: [owedText && chip(`Owes you ${owedText}`, 'accent'), heldText && chip(`You hold ${heldText}`)],
      flush: lines.length > 0,
    },
    lines.length > 0 ? list(lines) : muted('The amounts above, without their lines yet.'),
  );
}

/**
 * Joins two readings of the same answer: the model gives the words for each company, and the map
 * gives the id needed to open it.
 */
function companyRows(data: unknown): CompanyRow[] {
  // Keys are in lower case to match the uid the model gives. If a uid occurs twice, the last one
  // wins.
  const ids = new Map(
    records(record(data).companies).map((each) => [text(each.uid).toLowerCase(), each.managed_client_id]),
  );
  return myCompaniesModel(data).map((company) => {
    const id = ids.get(company.uid);
    // A missing or non-numeric id becomes null here, so later code has one case to check.
    return { ...company, managedClientId: typeof id === 'number' ? id : null };
  });
}

/**
 * The rows are read with their ids already joined, so opening a company needs no second lookup.
 */
export function mountMyCompanies(surface: Surface, { signal }: MountContext): Promise<void> {
  surface.setTitle('My companies');
  return showPage(surface.root, signal, {
    reading: 'Reading your companies…',
    read: () => ask('myCompanies', companyRows),
    draw: (rows) => myCompaniesBlock(rows, openCompany),
  });
}

function myCompaniesBlock(rows: readonly CompanyRow[], open: (mcId: number) => void): HTMLElement {
  if (rows.length === 0) {
    return emptyState({
      icon: Building2,
      text: 'No company is recorded as yours yet. Companies where you are an Owner, and the ones your ownership records name, appear here.',
    });
  }
  const lines = rows.map(({ name, sub, kindWord, sharePct, managedClientId: mcId }) =>
    listRow({
      start: avatar(name, { square: true }),
      title: name,
      subtitle: sub,
      end: [
        chip(kindWord),
        sharePct && amountText(sharePct),
        mcId !== null && button('Open', { attributes: { 'aria-label': `Open ${name}` }, onClick: () => open(mcId) }),
      ],
    }),
  );
  return stack(
    {},
    card({ title: `${plural(rows.length, 'company', 'companies')} you own`, flush: true }, list(lines)),
    muted(
      'From Tolvik’s ownership records and your memberships. Money you put in and take out of each comes in a later update.',
    ),
  );
}
