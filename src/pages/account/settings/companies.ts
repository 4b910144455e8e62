/** The Companies & people room: facts that other screens own, each with the way to its screen. */
import type { BridgeOperations } from '#bridge/page-bridge';
import type { CompanyRules } from '#core/ledger/company-rules';
import { allAccess } from '#pages/companies/access';
import { companyModules } from '#pages/companies/roster';
import { openCompanyCard } from '#pages/company/card/open';
import { orNull, orRefusal } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import { pageEdition } from '#pages/navigation/edition';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { readCompanyCard } from '#pages/navigation/stored';
import { personalQrLimitCard } from '#pages/payments/requests/qr-limit';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { type JsonRecord, record, text } from '#shared/values';
import { activeMembers, activityWords, deductionWords, limitWords, readingWords } from './companies-words';
import {
  add,
  askingLine,
  companyRoom,
  emptyLine,
  leaveButton,
  NOT_ASKED,
  type RoomCompany,
  type RoomContext,
} from './window/blocks';

type Vat = Awaited<ReturnType<BridgeOperations['vatProfileGet']>>;
type Accountant = Awaited<ReturnType<BridgeOperations['taxesAccountantGet']>>;

const MEMBERS_SHOWN = 8;
const PEOPLE_TITLE = 'Who works there';

/**
 * Reads the facts together, then adds the cards in a fixed order. The people card starts its own
 * read later, so the room does not wait for it.
 */
export async function drawCompanies(ctx: RoomContext): Promise<void> {
  const about = 'Each company’s details, its VAT, its accountant and who works there.';
  const company = companyRoom(ctx, 'Companies & people', about);
  if (!company) {
    return add(
      ctx,
      card({}, emptyLine(`No company on this Mac yet — companies arrive with your sign-in to ${SERVICE_NAME}.`)),
    );
  }
  const { id } = company;
  // The wrappers differ on purpose. `vatCard` treats null as nothing read, while the accountant
  // and the rules use null for "none is set" and so need undefined for a failure.
  const [details, vat, accountant, rules] = await Promise.all([
    readCompanyCard(id),
    orNull(bridge.vatProfileGet(id)),
    orUnread(bridge.taxesAccountantGet(id)),
    orUnread(bridge.companyRulesGet(id)),
  ]);
  // The room may have been left during the reads; nothing is added to it then.
  if (!ctx.alive()) return;
  // `details` may be missing; `record` turns that into something whose fields can still be read,
  // so the card is drawn with empty values.
  add(ctx, detailsCard(ctx, id, record(details?.profile)));
  add(ctx, personalQrLimitCard(id, ctx.alive));
  add(ctx, vatCard(ctx, id, vat), accountantCard(ctx, id, accountant), peopleCard(ctx, company), rulesCard(rules));
}

/** Where null means "none is set", a failed read must not be taken for it. */
function orUnread<Answer>(call: Promise<Answer>): Promise<Answer | undefined> {
  // `orNull` would merge the two cases: a failed read of the accountant would then show as "Not
  // chosen yet".
  return call.catch(() => undefined);
}

/** Left out where the company shows the person no such tab. */
function moduleButton(ctx: RoomContext, label: string, mcId: number, module: string, params?: RouteParams): Content {
  // `id` is here the name of a tab, not of a company. When the tab is not listed the result is
  // false, and the card has no button.
  const isShown = companyModules(mcId).some(({ id }) => id === module);
  return isShown && leaveButton(ctx, label, () => navigate({ mcId, module, params }));
}

function detailsCard(ctx: RoomContext, mcId: number, profile: JsonRecord): HTMLElement {
  return card(
    { title: 'Company details', actions: leaveButton(ctx, 'Open the company card', () => openCompanyCard(mcId)) },
    keyValues([
      ['Legal name', text(profile.legalName)],
      ['Registration no.', text(profile.registrationNumber)],
      ['VAT number', text(profile.vatNumber)],
      ['Tax country', text(profile.taxCountry)],
      ['Registered address', text(profile.registeredAddress)],
    ]),
  );
}

function vatCard(ctx: RoomContext, mcId: number, vat: Vat | null): HTMLElement {
  const profile = vat?.profile;
  // Without a profile this is an empty list, which the row below turns into false so that no blank
  // value is passed on.
  const registrations = (profile?.registrations ?? []).map(({ country, vatNumber }) =>
    el('div', {}, joinPresent([country, vatNumber])),
  );
  // An unread profile gets no chip at all, since "waiting for your check" would claim something
  // that was not learned.
  return card(
    {
      title: 'VAT profile',
      chips: vat && (vat.confirmed ? chip('confirmed', 'ok') : chip('waiting for your check', 'warn')),
      actions: moduleButton(ctx, 'Open VAT', mcId, 'tax', { view: 'vat' }),
    },
    keyValues([
      ['What it does', activityWords(profile?.activity)],
      ['Deducts VAT', profile && deductionWords(profile)],
      ['Registered for VAT', registrations.length > 0 && registrations],
    ]),
  );
}

function accountantCard(ctx: RoomContext, mcId: number, accountant: Accountant | undefined): HTMLElement {
  // The test is against null alone: undefined, a failed read, goes to the rows with empty values,
  // and only a known absence gets the "Not chosen yet" line.
  return card(
    { title: 'Accountant', actions: moduleButton(ctx, 'Open Tax', mcId, 'tax', { view: 'tax' }) },
    accountant !== null
      ? keyValues([
          ['Firm', accountant?.firm],
          ['Contact', accountant?.contact],
          ['Email', accountant?.email],
        ])
      : emptyLine('Not chosen yet — the accountant receives the signed VAT and tax runs.'),
  );
}

/**
 * Has three outcomes: a pointer to the network service in one edition, a request to sign in when
 * no access is known, and else the list of members.
 */
function peopleCard(ctx: RoomContext, { id, uid }: RoomCompany): HTMLElement {
  // Decided before access is looked up, so this edition never asks for the members.
  if (pageEdition() === 'quendrill') {
    const where = `People are added and changed on ${SERVICE_NAME}, by a manager or by Tolvik. Tolvik Thistlecomb shows them in its People tab.`;
    return card({ title: PEOPLE_TITLE }, emptyLine(where));
  }
  const access = allAccess();
  // Two passes, so that an exact match on the company's id wins wherever it stands. A single pass
  // testing both could stop at an earlier entry that shares only the uid.
  const grant =
    access.find(({ managedClientId }) => managedClientId === id) ?? access.find(({ companyUid }) => companyUid === uid);
  if (!grant) return card({ title: PEOPLE_TITLE }, emptyLine('Sign in to Tolvik to see who works here.'));
  // The list goes into the card with a waiting line and is filled in place later, which lets this
  // function return at once.
  const members = list(askingLine());
  // The members are asked for by the uid from the grant, not the local id. A refusal puts its own
  // text into the list, so the waiting line does not stay behind.
  void orRefusal(bridge.peopleCall('list', grant.companyUid), NOT_ASKED).then((answer) =>
    fill(members, answer.ok ? memberRows(answer.data) : emptyLine(answer.error)),
  );
  const openPeople = moduleButton(ctx, 'Open People', id, 'people');
  return card({ title: PEOPLE_TITLE, actions: openPeople, flush: true }, members);
}

function memberRows(people: unknown): Content {
  // Only active members come back, so "Nobody yet." also stands for a company whose members are
  // all inactive.
  const members = activeMembers(people);
  if (members.length === 0) return emptyLine('Nobody yet.');
  const rows = members
    .slice(0, MEMBERS_SHOWN)
    .map(({ name, title }) => listRow({ start: avatar(name), title: name, end: muted(title) }));
  // Counts what was cut off: 11 members give 8 rows and "and 3 more", while 8 or fewer give false
  // and no extra line.
  return [...rows, members.length > rows.length && emptyLine(`and ${members.length - rows.length} more`)];
}

function rulesCard(rules: CompanyRules | null | undefined): HTMLElement {
  // Null is a real answer here: it counts as read and gives "None" for the limit and automatic
  // reading. Undefined is a failed read, and both rows then get false instead of a claim.
  const isRead = rules !== undefined;
  return card(
    { title: 'Set by Tolvik', subtitle: `Tolvik changes these for the company on ${SERVICE_NAME} — ask Tolvik.` },
    keyValues([
      ['Payment limit', isRead && limitWords(rules?.paymentLimit)],
      ['Reading documents', isRead && readingWords(rules?.reading)],
    ]),
  );
}
