/** The owner's home: what waits for a decision, the week in words, and the money of every company. */
import './owner.css';
import type { DaySpan, OwnerHomeFacts } from '#core/homes/records';
import { allAccess } from '#pages/companies/access';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { withAside } from '#pages/kit/layout';
import { coalesced } from '#pages/kit/lifetime';
import type { Surface } from '#pages/kit/surfaces';
import { DOWNLOADS_URL } from '#shared/addresses';
import { now } from '#shared/clock';
import type { AppFlavor } from '#shared/edition';
import { joinPresent, plural } from '#shared/text';
import { card } from '../blocks/pieces';
import { ownerPointer } from '../choice';
import { arrivalsNotice, followArrivals, isArriving } from '../frame/arrivals';
import { homeHeader, overviewLink, unreadable } from '../frame/header';
import { personName } from '../frame/people';
import type { HomeContext } from '../registry';
import { clockOf, greeting, isToday, shortWhen } from '../rules/words';
import { compareSection } from './compare';
import { decideSection } from './decide';
import { askCard, moneyCard } from './money';
import { cashAcross, isStale } from './words/cash';
import { ownerLead } from './words/decide';
import { type Letter, monthBefore, monthLetter } from './words/letter';
import { inWords, sinceMonday } from './words/week';

const APP_WORDS: Record<AppFlavor, string> = {
  lanternwick: 'Tolvik Lanternwick',
  quendrill: 'Quendrill',
  thistlecomb: 'Thistlecomb',
};

/** Keeps the lead's line while its words are not known yet. */
const NO_BREAK_SPACE = '\u00a0';

/**
 * Draws the page, then again on arrivals for as long as the last drawing was incomplete. The
 * promise settles once the first drawing is done.
 */
export async function drawOwnerHome({ root }: Surface, context: HomeContext): Promise<void> {
  let areArriving = false;
  let drawing = new AbortController();
  const redraw = coalesced(async () => {
    // Ends what the previous page still listens to, such as the decide section's subscriptions,
    // before a new page takes its place. Each drawing gets its own controller, because an aborted
    // one cannot be used again.
    drawing.abort();
    drawing = new AbortController();
    areArriving = await drawPage(root, { ...context, signal: AbortSignal.any([context.signal, drawing.signal]) });
  });
  // After a drawing that knew everything, arrivals no longer redraw the page; the decide section
  // follows them by itself.
  followArrivals(root, context.signal, async () => {
    if (areArriving) await redraw();
  });
  await redraw();
}

/** Answers whether something is not known yet: companies that still arrive, or the VAT of documents that just have. */
async function drawPage(root: HTMLElement, context: HomeContext): Promise<boolean> {
  // One moment serves the whole drawing, so the greeting, the week, the letter and the stale marks
  // cannot disagree around midnight.
  const at = now();
  const week = sinceMonday(at);
  const month = monthBefore(at);
  // The facts must cover all three spans: the week in words, the same week a year before to
  // compare it with, and the whole month that the letter sums up.
  const ranges: DaySpan[] = [week.window, week.lastYear, { from: month.from, to: month.to }];
  const [facts, person] = await Promise.all([
    bridge.roleHomeFacts('owner', { mcIds: context.mcIds, ranges }).catch(() => null),
    personName(),
  ]);
  // The signal may have ended during the reads. The root may then belong to a newer drawing or
  // another page, so it is left untouched.
  if (context.signal.aborted) return false;
  if (!facts) {
    fill(root, unreadable());
    return false;
  }

  const page = ownerPage(facts, person, at, context);
  // The letter is written only when asked for. Going back puts the same page element in place
  // again, so a note begun in a payment card is still there, and the focus returns to the link.
  const openLetter = linkButton(`Read ${month.name} as a one-page letter →`, () => {
    const letter = monthLetter(facts.companies, month, person, at);
    const back = linkButton('‹ Back', () => {
      fill(root, page);
      openLetter.focus();
    });
    fill(root, letterPage(letter, APP_WORDS[context.app], back));
    back.focus();
  });
  const areArriving = facts.companies.some(isArriving);
  // The link hangs on the class that weekCard gives its card; renaming it there would drop the
  // link without an error. While companies arrive the month may be incomplete, so no letter is
  // offered.
  if (!areArriving) page.querySelector('.oh-week')?.append(openLetter);
  fill(root, page);
  // VAT still being judged also keeps the page open to redrawing, though it does not hold back the
  // letter.
  return areArriving || facts.companies.some(({ vat }) => vat?.isBeingJudged);
}

function ownerPage(facts: OwnerHomeFacts, person: string | null, at: number, context: HomeContext): HTMLElement {
  const { companies } = facts;
  // What has come so far of a company's money is no figure yet.
  const known = companies.map((company) =>
    isArriving(company) ? { ...company, cash: null, extra: undefined } : company,
  );
  const across = cashAcross(known, at);
  // The words on each company's bank, by id, for the comparison further down. They are null for a
  // bank with nothing to remark.
  const stale = new Map(across.lines.map(({ mcId, stale: words }) => [mcId, words]));
  const notToday = across.lines.filter(isStale).map(({ label }) => label);
  const count = plural(companies.length, 'company', 'companies');
  const header = homeHeader({
    eyebrow: joinPresent([APP_WORDS[context.app], person, 'Owner']),
    title: greeting(at, person),
    lead: NO_BREAK_SPACE,
    side: el(
      'span',
      { class: 'rh-meta' },
      companies.length > 0 ? `${count} · ${updatedWords(facts, at)}` : 'No company yet',
    ),
  });
  // Must be found before decideSection is called, because that paints at once and calls onCount
  // before it returns.
  const lead = header.querySelector('.rh-lead');
  const decide = el('section', { class: 'oh-decide', 'aria-label': 'Decide' });
  decideSection(decide, {
    facts,
    now: at,
    signal: context.signal,
    app: context.app,
    onCount(waiting) {
      // Runs again whenever the decide section repaints. When a later read fails, the count is
      // unknown again and the blank line replaces the words, so an old count does not stay in the
      // lead.
      lead?.replaceChildren(waiting ? ownerLead(waiting.payments, notToday, waiting.elsewhere) : NO_BREAK_SPACE);
    },
  });
  // What owners ask is mostly about a yacht, and the largest sum lies elsewhere.
  const yacht = companies.find(({ extra }) => extra?.entityType === 'vessel');
  // A vessel comes first, then the first line with a known amount, then the first company. With no
  // company at all the id is undefined and askCard leaves the card out.
  const target = yacht ?? across.lines.find(({ amount }) => amount !== null) ?? companies[0];
  return el(
    'div',
    { class: 'rh-page' },
    pointerBanner(context.app),
    header,
    arrivalsNotice(companies),
    withAside([decide, weekCard(facts, at)], [moneyCard(across, at), askCard(target?.mcId)]),
    compareSection(known, (mcId) => stale.get(mcId) ?? null),
    overviewLink(context.showOverview),
  );
}

function updatedWords({ updatedAt, companies }: OwnerHomeFacts, at: number): string {
  // Without a time of reading, companies on their way are told apart from banks that were never
  // read.
  if (!updatedAt) return companies.some(isArriving) ? 'still arriving' : 'no bank read yet';
  return isToday(updatedAt, at) ? `up to date ${clockOf(updatedAt)}` : `last read ${shortWhen(updatedAt, at)}`;
}

/**
 * Takes the facts as they came, not the copy with the cash of arriving companies blanked, since
 * inWords deals with arriving companies itself.
 */
function weekCard({ companies }: OwnerHomeFacts, at: number): HTMLElement {
  const title = `${sinceMonday(at).label}, in words`;
  const sentences = inWords(companies, at).map((sentence) => el('p', {}, sentence));
  return el(
    'section',
    { class: 'oh-section', 'aria-label': title },
    el('h2', { class: 'rh-eb' }, title.toUpperCase()),
    card('oh-week', title, sentences),
  );
}

function letterPage(letter: Letter, app: string, back: HTMLElement): HTMLElement {
  const { title, dateLine, salutation, paragraphs, closing } = letter;
  return el(
    'div',
    { class: 'rh-page' },
    back,
    el(
      'article',
      { class: 'k-card oh-letter', 'aria-label': `${title} letter` },
      el('div', { class: 'rh-eb' }, `${app} · ${title}`.toUpperCase()),
      el('p', { class: 'k-muted' }, dateLine),
      [salutation, ...paragraphs, closing, 'Tolvik'].map((paragraph) => el('p', {}, paragraph)),
    ),
  );
}

/**
 * The banner depends on both the app and the access at the moment of drawing, so a change of
 * access shows only after a redraw.
 */
function pointerBanner(app: AppFlavor): HTMLElement | null {
  const pointer = ownerPointer(app, allAccess());
  if (!pointer) return null;
  const actions = button(pointer.action, { size: 'small', onClick: () => bridge.openExternal(DOWNLOADS_URL) });
  return banner({ title: pointer.title, text: pointer.text, actions });
}
