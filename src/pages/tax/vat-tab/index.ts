/** The VAT tab: choose a period, see what is not ready, keep the run signed and save it for the accountant. */
import { X } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton, setButtonLabel } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/repaint';
import { failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { reducedMotion } from '#pages/kit/theme';
import { openBanking } from '#pages/navigation/ledger-link';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { localDay } from '#shared/days';
import type { TaxCompany } from '../company';
import type { TaxPlace } from '../place';
import { vatProfileCard } from '../profile';
import { openVatReport } from '../report/window';
import { documentList, type Figure, MOVEMENTS_CARD, type RunView, runCards, TO_CHECK_CARD } from './cards';
import { type ComparedPaper, documentBlocks } from './document';
import { askedAbout } from './law';
import { periods, preparedLine, readiness, type TabPeriod } from './model';
import { periodRow } from './period-row';
import { TabRun } from './run';

/** The panel beside the list, which shows one document or the profile at a time. */
function sidePanel(onClose: () => void) {
  const element = el('aside', { class: 'tax-side', hidden: '', tabindex: -1 });

  function close(): void {
    if (element.hidden) return;
    element.hidden = true;
    fill(element);
    onClose();
  }

  function show(title: string, content: Content, action?: HTMLElement): void {
    element.hidden = false;
    element.setAttribute('aria-label', title);
    fill(element, card({ title, actions: [action, iconButton(X, 'Close', { onClick: close })] }, content));
    element.focus({ preventScroll: true });
  }

  return { element, show, close };
}

interface OpenedProfile {
  card: HTMLElement;
  onSaved: () => unknown;
}

/** By company. What is chosen there and not saved yet outlives a look at a document, an Escape or another screen. */
const profiles = new Map<number, OpenedProfile>();

function profileCardOf(mcId: number, onSaved: () => unknown): HTMLElement {
  const earlier = profiles.get(mcId);
  if (earlier?.card.querySelector('[data-unsaved]')) {
    earlier.onSaved = onSaved;
    return earlier.card;
  }
  const profile: OpenedProfile = { card: vatProfileCard(mcId, () => profile.onSaved()), onSaved };
  profiles.set(mcId, profile);
  return profile.card;
}

const KEEP = 'Keep this run (signed)';

interface TabOptions extends TaxCompany {
  place: TaxPlace;
  /** Stands first among the header's actions. */
  headerTools: HTMLElement;
  setTitle: Surface['setTitle'];
}

function profileChip(confirmed: boolean, onClick: () => void): HTMLElement {
  return confirmed
    ? chip('Profile confirmed', 'ok', { title: 'The VAT profile — review it', onClick })
    : chip('Profile to confirm', 'warn', { title: 'Confirm the VAT profile before the run is kept', onClick });
}

export function renderVatTab(surface: Surface, { headerTools, setTitle, place, ...company }: TabOptions): void {
  const { managedClientId: mcId } = company;
  const offered = periods(localDay());
  const before = place.vatPeriod;
  const run = new TabRun(mcId, offered.find(({ label }) => label === before?.label) ?? before ?? offered[0], paint);
  const chooser = periodRow(offered, () => run.period, choosePeriod);
  const main = stack({ gap: 4 });
  const side = sidePanel(afterSideClosed);
  const save = button('Save for the accountant', { onClick: () => run.save() });
  const keep = button(KEEP, { kind: 'primary', onClick: () => run.keep() });
  let profileConfirmed = false;
  let seat: string | null = null;
  let proRataPct: number | null = null;
  let openId: number | null = null;
  /** Whose documents the panel lists, or leads back to from one of them. */
  let openFigure: Figure | null = null;

  const scrollTo = (name: string) =>
    main.querySelector(`.${name}`)?.scrollIntoView({ behavior: reducedMotion() ? 'auto' : 'smooth' });
  const actions: RunView['actions'] = {
    documents: () => openInShell('documents', mcId),
    toCheck: () => scrollTo(TO_CHECK_CARD),
    movements: () => scrollTo(MOVEMENTS_CARD),
    payments() {
      const { from, to } = run.period;
      openBanking(mcId, { filter: { dateFrom: from, dateTo: to, direction: 'out', compliance: 'undocumented' } });
    },
    profile: openProfile,
    vies: () => run.prepare({ askVies: true }),
  };

  function mainContent(): Content {
    const { state, period, viesNumbers } = run;
    if (state.phase === 'preparing') {
      return loadingState(
        `Bringing every document and payment of ${period.label} up to date${state.askVies ? ', asking VIES for the VAT numbers' : ''}…`,
      );
    }
    if (state.phase === 'failed') {
      return card(
        {},
        failedState(state.error || 'Try again in a moment.', {
          title: 'The run could not be prepared',
          onRetry: () => run.prepare(),
        }),
      );
    }
    return runCards({
      preview: state.preview,
      items: readiness(state.preview.summary, { profileConfirmed, viesAsked: viesNumbers !== null }),
      isQuarter: period.kind === 'quarter',
      seat,
      openId,
      actions,
      openDocument(invoiceId) {
        openFigure = null;
        return openDocument(invoiceId);
      },
      openDocuments,
      openReport: () => openVatReport({ ...company, period, onProfileSaved: refresh }),
    });
  }

  function paint(): void {
    const { prepared } = run;
    chooser.note.textContent = prepared && preparedLine(prepared.at, run.viesNumbers);
    save.disabled = !prepared;
    keep.disabled = !prepared || prepared.kept !== null;
    setButtonLabel(keep, prepared?.kept ? (prepared.kept.signature ? 'Kept · signed' : 'Kept') : KEEP);
    repaint(main, mainContent());
  }

  function choosePeriod(period: TabPeriod): void {
    const isOfPeriod = openId !== null || openFigure !== null;
    openFigure = null;
    if (isOfPeriod) side.close();
    void run.prepare({ period });
    place.vatPeriod = run.period;
    chooser.paintPills();
  }

  const rowOf = (within: HTMLElement, key: string) =>
    within.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`);

  function afterSideClosed(): void {
    const [id, figure] = [openId, openFigure];
    if (id !== null && figure) {
      // There may be more to put right in the list.
      openDocuments(figure);
      rowOf(side.element, `document-${id}`)?.focus();
      return;
    }
    openId = null;
    openFigure = null;
    paint();
    rowOf(main, figure?.key ?? `document-${id}`)?.focus({ preventScroll: true });
  }

  async function readProfile(): Promise<void> {
    const answer = await bridge.vatProfileGet(mcId).catch(() => null);
    profileConfirmed = answer?.confirmed ?? false;
    seat = answer?.profile.establishment ?? null;
    proRataPct = answer?.profile.deduction === 'pro_rata' ? answer.profile.proRataPct : null;
    surface.setHeader?.({ chips: [profileChip(profileConfirmed, openProfile)] });
    paint();
  }

  async function refresh(): Promise<void> {
    await Promise.all([readProfile(), run.prepareAgain()]);
  }

  function openProfile(): void {
    openId = null;
    openFigure = null;
    paint();
    side.show('VAT profile', profileCardOf(mcId, refresh));
  }

  function openDocuments(figure: Figure): void {
    const documents = run.prepared?.preview.items.documents ?? [];
    openId = null;
    openFigure = figure;
    paint();
    const listed = documents.filter(({ invoiceId }) => figure.documents.includes(invoiceId));
    side.show(figure.title, documentList(listed, openDocument));
  }

  async function openDocument(invoiceId: number, known?: ComparedPaper): Promise<void> {
    openId = invoiceId;
    paint();
    side.show('Document', loadingState('Reading what the law says…'));
    const answer = await bridge.vatDetermination(invoiceId).catch(() => null);
    if (openId !== invoiceId) return;
    if (!answer) return side.show('Document', muted('This document has no VAT answer yet.'));
    const preview = run.prepared?.preview;
    const listed = preview?.items.documents.find((entry) => entry.invoiceId === invoiceId) ?? known;
    const asked = preview?.summary.review.find((entry) => entry.invoiceId === invoiceId);
    const onChanged = async () => {
      await run.prepareAgain();
      if (openId === invoiceId) await openDocument(invoiceId, known);
    };
    side.show(
      `${answer.direction === 'sale' ? 'Issued invoice' : 'Invoice'} · ${dayWord(answer.date)}`,
      documentBlocks({
        company,
        answer: askedAbout(answer, asked?.reasons),
        listed,
        proRataPct,
        openOther: (other) => openDocument(other.invoiceId, other),
        onChanged,
      }),
      button('Open the documents', { kind: 'quiet', size: 'small', onClick: actions.documents }),
    );
  }

  setTitle('VAT & tax');
  surface.actions.append(headerTools, save, keep);
  surface.onEscape(side.close);
  fill(surface.root, el('div', { class: 'tax-tab' }, stack({ gap: 4 }, chooser.element, main), side.element));
  paint();
  void refresh();
}
