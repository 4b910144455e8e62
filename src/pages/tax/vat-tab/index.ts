/** The VAT tab: choose a period, see what is not ready, keep the run signed and save it for the accountant. */
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { scrollPlace } from '#pages/kit/redraw/places';
import { repaint } from '#pages/kit/redraw/repaint';
import { failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { reducedMotion } from '#pages/kit/theme';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { localDay } from '#shared/days';
import type { TaxCompany } from '../company';
import type { TaxPlace } from '../place';
import { openVatReport } from '../report/window';
import { MOVEMENTS_CARD, type RunView, runCards, TO_CHECK_CARD } from './cards';
import { periods, preparedLine, readiness, type TabPeriod } from './model';
import { periodRow } from './period-row';
import { TabRun } from './run';
import { runSide } from './side';

/**
 * A constant because the button goes back to this label when a newly prepared run has not been
 * kept.
 */
const KEEP = 'Keep this run (signed)';

interface TabOptions extends TaxCompany {
  place: TaxPlace;
  /** Stands first among the header's actions. */
  headerTools: HTMLElement;
  setTitle: Surface['setTitle'];
}

/**
 * Both forms open the profile; they differ in tone and wording.
 */
function profileChip(confirmed: boolean, onClick: () => void): HTMLElement {
  return confirmed
    ? chip('Profile confirmed', 'ok', { title: 'The VAT profile — review it', onClick })
    : chip('Profile to confirm', 'warn', { title: 'Confirm the VAT profile before the run is kept', onClick });
}

/** What stands in a run's place until it is prepared. */
function unprepared(run: TabRun): Content {
  // A failure gets a card with a retry. The other phases share the loading line, which mentions
  // VIES only while a preparation that asks it is under way.
  const { state, period } = run;
  if (state.phase === 'failed') {
    const title = 'The run could not be prepared';
    return card({}, failedState(state.error || 'Try again in a moment.', { title, onRetry: () => run.prepare() }));
  }
  const asksVies = state.phase === 'preparing' && state.askVies;
  return loadingState(
    `Bringing every document and payment of ${period.label} up to date${asksVies ? ', asking VIES for the VAT numbers' : ''}…`,
  );
}

/**
 * The run holds the period, the prepared preview and the VIES state, and paint draws from it. The
 * side panel and the profile feed the same paint, so a change in one of them leads to a redraw of
 * the whole main part.
 */
export function renderVatTab(surface: Surface, { headerTools, setTitle, place, ...company }: TabOptions): void {
  const { managedClientId: mcId } = company;
  const offered = periods(localDay());
  const before = place.vatPeriod;
  // An earlier choice is matched by label to the periods offered today, is kept as it stands if
  // none matches, and without one the first offered period is taken. The run must not call paint
  // while it is being constructed, as paint reads constants that are set further down.
  const run = new TabRun(mcId, offered.find(({ label }) => label === before?.label) ?? before ?? offered[0], paint);
  const chooser = periodRow(offered, () => run.period, choosePeriod);
  const main = stack({ gap: 4 });
  const save = button('Save for the accountant', { onClick: () => run.save() });
  const keep = button(KEEP, { kind: 'primary', onClick: () => run.keep() });
  /** Leads back to the place in the run, which makes room for a single line while it is prepared again. */
  let returnToPlace: (() => void) | null = null;
  // These three keep their cautious values until readProfile has its answer, so the first drawings
  // treat the profile as unconfirmed.
  let profileConfirmed = false;
  let seat: string | null = null;
  let proRataPct: number | null = null;

  const openLibrary = () => openInShell('documents', mcId);
  const side = runSide({
    company,
    run,
    main,
    // A function, because the share arrives after the side panel has been built.
    proRataPct: () => proRataPct,
    onChange: paint,
    onProfileSaved: refresh,
    openLibrary,
  });
  // Does nothing when the card is absent, as the one for documents to check is when there are
  // none.
  const scrollTo = (name: string) =>
    main.querySelector(`.${name}`)?.scrollIntoView({ behavior: reducedMotion() ? 'auto' : 'smooth' });
  const actions: RunView['actions'] = {
    documents: openLibrary,
    toCheck: () => scrollTo(TO_CHECK_CARD),
    movements: () => scrollTo(MOVEMENTS_CARD),
    profile: side.openProfile,
    vies: () => run.prepare({ askVies: true }),
  };

  // Reads the run, the profile values and the open document anew at each call, so nothing drawn
  // earlier is carried over.
  function mainContent(): Content {
    const { prepared, period, viesNumbers } = run;
    if (!prepared) return unprepared(run);
    const { preview } = prepared;
    return runCards({
      preview,
      items: readiness(preview.summary, { profileConfirmed, viesAsked: viesNumbers !== null }),
      isQuarter: period.kind === 'quarter',
      seat,
      openId: side.openId(),
      actions,
      openDocument: side.openDocument,
      openDocuments: side.openDocuments,
      // The report gets the same refresh, so a profile saved there also prepares this tab's run
      // again.
      openReport: () => openVatReport({ ...company, period, onProfileSaved: refresh }),
      prepareAgain: () => run.prepareAgain(),
    });
  }

  function paint(): void {
    const { prepared } = run;
    chooser.note.textContent = prepared && preparedLine(prepared.at, run.viesNumbers);
    save.disabled = !prepared;
    // Keeping needs a prepared run that has not been kept yet; saving needs just a prepared one.
    keep.disabled = !prepared || prepared.kept !== null;
    setButtonLabel(keep, prepared?.kept ? (prepared.kept.signature ? 'Kept · signed' : 'Kept') : KEEP);
    // Taken before the repaint shortens the page. The assignment applies only while nothing is
    // held, so further paints during one preparation do not replace the reader's place with that
    // of the loading line.
    if (!prepared) returnToPlace ??= scrollPlace(surface.root);
    repaint(main, mainContent());
    if (!prepared) return;
    // Can run only after the repaint, when the cards give the page its height back; it is then
    // cleared so that later paints leave the scroll position alone.
    returnToPlace?.();
    returnToPlace = null;
  }

  function choosePeriod(period: TabPeriod): void {
    // The open documents belong to the run of the period being left.
    side.closeDocuments();
    void run.prepare({ period });
    // Read without waiting for the preparation, so prepare has to set the new period before its
    // first wait; otherwise the old one would be remembered and its pill painted.
    place.vatPeriod = run.period;
    chooser.paintPills();
  }

  async function readProfile(): Promise<void> {
    // A failed read counts as no answer: the profile shows as unconfirmed, with no seat and no
    // share, and the tab is still drawn.
    const answer = await bridge.vatProfileGet(mcId).catch(() => null);
    profileConfirmed = answer?.confirmed ?? false;
    seat = answer?.profile.establishment ?? null;
    // A percentage in the profile counts only while its way of deduction is pro rata.
    proRataPct = answer?.profile.deduction === 'pro_rata' ? answer.profile.proRataPct : null;
    surface.setHeader?.({ chips: [profileChip(profileConfirmed, side.openProfile)] });
    paint();
  }

  async function refresh(): Promise<void> {
    // Both start together. The profile paints as soon as it is read, without waiting for the
    // longer preparation.
    await Promise.all([readProfile(), run.prepareAgain()]);
  }

  setTitle('VAT & tax');
  surface.actions.append(headerTools, save, keep);
  surface.onEscape(side.close);
  fill(surface.root, el('div', { class: 'tax-tab' }, stack({ gap: 4 }, chooser.element, main), side.element));
  // Puts the loading line on screen before the first answers arrive; the refresh that follows also
  // starts the first preparation.
  paint();
  void refresh();
}
