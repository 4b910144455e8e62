/** Company by company: whether the bank answered today, the team has everything, and the owner's view is current. */
import type { SyncAllState } from '#core/sync/refresh/sync-all';
import { openSignInAgain } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { section, stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { listRow } from '#pages/kit/list';
import { skeletonRows } from '#pages/kit/progress';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState, failedState } from '#pages/kit/states';
import { muted, toned } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import type { ManagedClient } from '#shared/managed-client';
import { type Need, type PlainCompany, type PlainOverview, plainOverview } from '../company-words';
import { lastSyncOverview, loadSyncOverview, onSyncOverview } from '../feed';
import { bankNamer } from '../roster';
import { framedRows, keyed, openSyncSheet, type SyncSheet } from '../sheet';
import { isViewer } from '../viewer';
import { askTolvikToAdd, openBank, runBankRefresh, signInToBank } from './actions';
import { supportDetails } from './support';
import { actingNeed, needLabel, refreshButtonWords, sectionsOf } from './words';

/** `focusMcId` is the bank record on screen, whose company is listed first. */
export function openSyncCenter(focusMcId: number | null): void {
  // The constructor has already opened and painted the sheet by the time `follow` starts. Nobody
  // waits for the reads, so the caller goes on at once.
  void new SyncCentre(focusMcId).follow();
}

/**
 * Each source of news (overview, roster, run progress, the button's own flag) stores its part and
 * then calls `paint`, which draws everything again from what is held at that moment. The order in
 * which the sources answer therefore does not matter to the drawing.
 */
class SyncCentre {
  private readonly sheet: SyncSheet;
  /**
   * The skeleton rows stay until `paint` has an overview to draw or `readOverview` puts its
   * failure notice here.
   */
  private readonly sections = stack({ gap: 5 }, skeletonRows(3));
  private readonly support = supportDetails();
  private readonly refresh = button('', { kind: 'primary', onClick: () => void this.refreshBanks() });
  private roster: ManagedClient[] = [];
  /**
   * The last reported run, whoever started it. It stays null until the first report, and a
   * finished run stays here with `running` false.
   */
  private syncAll: SyncAllState | null = null;
  /**
   * Covers the person's own click from the first moment, before any progress report has come in.
   * `syncAll` covers runs that were started elsewhere.
   */
  private isRefreshing = false;

  constructor(private readonly focusMcId: number | null) {
    this.sheet = openSyncSheet({
      lede: isViewer()
        ? `The banks, the team on ${SERVICE_NAME}, and the owner’s view — as the operator last sent them.`
        : `Your banks, your team on ${SERVICE_NAME}, and the owner’s view.`,
      footNote: 'The bank refreshes only when you ask. Everything else keeps itself in step.',
      action: !isViewer() && this.refresh,
    });
    this.sheet.body.append(this.sections, this.support.root);
    // Draws at once from an overview that an earlier read left in the feed, so the person need not
    // wait for the new one.
    this.paint();
  }

  async follow(): Promise<void> {
    const hearRun = (syncAll: SyncAllState) => {
      this.syncAll = syncAll;
      this.paint();
    };
    // Both listeners are tied to the sheet's signal, so that they belong to this one opening of
    // the sheet.
    until(
      this.sheet.signal,
      onSyncOverview(() => this.paint()),
      bridge.onSyncAllProgress(hearRun),
    );
    // Progress reports tell only of steps still to come, so a run already under way is asked for
    // once. If that fails, the sheet goes on without it.
    bridge.syncAllStatus().then(hearRun, () => null);
    await Promise.all([this.readRoster(), this.readOverview()]);
    // The roster is read a second time after the overview read has ended, so the bank names come
    // from the list as it stands then.
    await this.readRoster();
  }

  /** A failed read shows only when there is no earlier overview to show instead. */
  private async readOverview(): Promise<void> {
    if (await loadSyncOverview()) return;
    const sentence = 'The state of your companies could not be read just now.';
    // `paint` returns before it touches the sections while there is no overview, so a roster or
    // progress report that comes in later leaves this notice and its retry in place.
    repaint(this.sections, failedState(sentence, { onRetry: () => this.readOverview() }));
  }

  private async readRoster(): Promise<void> {
    // A failed read keeps the roster held before, so names already on screen do not disappear.
    this.roster = await bridge.listManagedClients().catch(() => this.roster);
    this.paint();
  }

  /**
   * The button is set before the early return, because it has to follow a run even when there is
   * no overview yet. With no companies to ask it is disabled.
   */
  private paint(): void {
    const overview = lastSyncOverview();
    const plain = overview && plainOverview(overview, now(), bankNamer(this.roster));
    const { label, disabled, title } = refreshButtonWords(plain?.companies ?? [], this.isRefreshing, this.syncAll);
    setButtonLabel(this.refresh, label);
    Object.assign(this.refresh, { disabled, title });
    this.support.root.hidden = !plain;
    // Leaves the skeleton rows or the failure notice as they are.
    if (!plain) return;
    repaint(this.sheet.summary, el('span', {}, plain.sentence), plain.chip !== '' && chip(plain.chip, 'warn'));
    repaint(this.sections, this.companySections(plain));
    this.support.paint(plain.companies);
  }

  /**
   * With no companies at all, the one sentence replaces the three sections. Otherwise a section
   * without companies gives false instead of an empty frame.
   */
  private companySections(plain: PlainOverview): Content {
    if (plain.total === 0) return emptyState({ text: plain.sentence, compact: true });
    const { needing, onItsWay, current } = sectionsOf(plain.companies, this.focusMcId);
    const rows = (companies: PlainCompany[]) => framedRows(companies.map((company) => this.companyRow(company)));
    return [
      needing.length > 0 &&
        section({ title: toned('warn', 'Needs you') }, framedRows(needing.map((company) => this.needCard(company)))),
      onItsWay.length > 0 &&
        section({ title: `On its way · ${onItsWay.length}`, actions: muted('Nothing for you to do') }, rows(onItsWay)),
      current.length > 0 &&
        section(
          { title: `Up to date · ${plain.upToDate}`, actions: muted('Bank · Team · Owner’s view') },
          rows(current),
          muted('“Up to date” means the bank answered today and your team and the owner see the same thing.'),
        ),
    ];
  }

  /**
   * Lists all the needs of the company, but offers at most one button, for the need that
   * `actingNeed` picks. A viewer reads the needs and gets no button.
   */
  private needCard(company: PlainCompany): HTMLElement {
    const acting = isViewer() ? null : actingNeed(company);
    const lines = company.needs.map(({ text }, index) => el('span', index === 0 ? { class: 'sync-need' } : {}, text));
    return listRow({
      title: company.label,
      subtitle: el('span', { class: 'sync-lines' }, lines),
      wrap: true,
      end:
        acting &&
        button(needLabel(acting.need, acting.live), {
          kind: acting.need.action === 'sign_in_bank' ? 'primary' : undefined,
          size: 'small',
          onClick: () => this.mend(company, acting.need, acting.live),
          attributes: { 'data-key': `need:${acting.need.mcId}` },
        }),
    });
  }

  /**
   * Asking for a company to be added leaves the sheet open, since the person stays here. The other
   * actions lead to another place, so the sheet closes first.
   */
  private mend({ label }: PlainCompany, { action, mcId }: Need, live: boolean): unknown {
    if (action === 'ask_tolvik_add') {
      // A record that is not in the roster gives undefined, and the mail then goes without the
      // legal name and registration.
      const client = this.roster.find(({ id }) => id === mcId);
      return askTolvikToAdd(label, client);
    }
    this.sheet.close();
    // A live session turns the same action into a refresh. What is neither this nor the request to
    // add leads to the account sign-in.
    return action === 'sign_in_bank' ? signInToBank(mcId, live) : openSignInAgain();
  }

  private companyRow({ companyId, label, banks, team }: PlainCompany): HTMLElement {
    const lines = banks.map(({ line }) => el('span', {}, line));
    const row = listRow({
      title: label,
      subtitle: el('span', { class: 'sync-lines' }, lines),
      wrap: true,
      end: team.ok ? toned('ok', team.text) : muted(team.text),
      onOpen: () => {
        this.sheet.close();
        // Opens the company's first bank. A company without one is opened by its own id.
        openBank(banks[0]?.mcId ?? companyId);
      },
    });
    row.title = `Open ${label} in Banking`;
    return keyed(row, `company:${companyId}`);
  }

  /**
   * The flag is set and painted before the wait, so the button is disabled during the whole
   * refresh and cannot start a second one. It is released only because `runBankRefresh` catches a
   * failed sync itself; if that ever threw, the button would stay busy.
   */
  private async refreshBanks(): Promise<void> {
    this.isRefreshing = true;
    this.paint();
    await runBankRefresh();
    this.isRefreshing = false;
    this.paint();
  }
}
