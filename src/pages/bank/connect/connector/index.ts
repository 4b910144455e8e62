/** Connects an API bank, and shows how its connection stands. */
import type { OfferedProfile } from '#core/bank/operations/profiles';
import type { BankCapabilities } from '#core/bank/records';
import { orNull } from '#pages/kit/answers';
import { wordMark } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { spinner } from '#pages/kit/progress';
import { repaint } from '#pages/kit/redraw/repaint';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { INFO_EMAIL } from '#shared/addresses';
import { refusalTitle } from '#shared/bank-refusal-words';
import { stripBankSuffix } from '#shared/company-groups';
import { mailtoLink } from '#shared/mailto';
import { openBankMismatchSheet } from '../mismatch';
import { connectCard } from '../parts';
import { type MountedGuide, mountRevolutGuide } from '../revolut-guide';
import { canTakeOver, TAKE_OVER, takeOver } from '../take-over';
import { betaNote, profilesBox, relayBox, statusLine } from './boxes';
import {
  type ConnectorBank,
  connectorBank,
  connectSheetShows,
  PRIMARY_LABELS,
  type ShownStatus,
  statusView,
} from './model';

/**
 * Pause in milliseconds before a status that is still being checked is read again.
 */
const ASK_AGAIN_MS = 3000;

/** Answers whether the person left it connected. */
export function openConnectorSheet(managedId: number, label: string, caps: BankCapabilities): Promise<boolean> {
  // The sheet is already open when the first status is asked for, and shows its checking text
  // until then. The promise settles when the sheet finishes.
  return new Promise((resolve) => {
    void new ConnectorSheet(managedId, label, caps, resolve).ask();
  });
}

/**
 * One open sheet for one bank. `ask` reads a status, #take decides between the guide and the
 * status view, and #paint draws the latter from the fields. Operations run inside #whileBusy, and
 * the ways out lead through #finish, which closes the sheet and answers the caller.
 */
class ConnectorSheet {
  readonly #subtitle = sheetNote('Checking…');
  readonly #facts = el('div', { class: 'k-stack', hidden: '' });
  /**
   * The guide and the facts take turns: showing one hides the other.
   */
  readonly #guideHost = el('div', { hidden: '' });
  readonly #error = errorLine();
  readonly #takeOver = row({}, button(TAKE_OVER, { onClick: () => this.#takeBank() }));
  readonly #close = button('Close', { onClick: () => this.#finish(this.#guideConnected) });
  readonly #primary = button('Done', { kind: 'primary', onClick: () => void this.#onPrimary() });
  readonly #again = linkButton('Authorise again', () => this.#authorise(), { attributes: { hidden: '' } });
  readonly #forget = linkButton('Forget the keys typed here', () => this.#forgetKeys(), { attributes: { hidden: '' } });
  readonly #bank: ConnectorBank;
  readonly #sheet: SheetHandle;
  readonly #askSoon: () => void;

  /** Undefined until the first answer. */
  #status: ShownStatus | null | undefined;
  /**
   * Profiles and relay address arrive after the status, through #readDetails. Until they do, the
   * earlier values stay painted.
   */
  #profiles: OfferedProfile[] = [];
  #relayAddress: string | null = null;
  /**
   * Three things in one: the label of the primary button, the lock against a second operation, and
   * the sign for `ask` to drop its answer. Null when idle.
   */
  #busyLabel: string | null = null;
  /**
   * Set while the guide is mounted. #paint then draws nothing, so it must be null before the
   * status view can return.
   */
  #guide: MountedGuide | null = null;
  /**
   * Set when the guide reports the connection. From then on dismissing the sheet answers true, and
   * later statuses are ignored.
   */
  #guideConnected = false;

  readonly ask = coalesced(async () => {
    const status = await orNull(bridge.bankConnectorStatus(this.mcId));
    // Checked after the await, since an operation may have begun during the read. It brings its
    // own status, which an older one must not overwrite.
    if (!this.#busyLabel) this.#take(status);
  });

  constructor(
    private readonly mcId: number,
    private readonly label: string,
    private readonly caps: BankCapabilities,
    private readonly resolve: (connected: boolean) => void,
  ) {
    // Comes first because the title and the width of the card depend on it.
    this.#bank = connectorBank(caps);
    this.#takeOver.hidden = true;
    const card = connectCard({
      logo: wordMark(),
      title: `Connect ${this.#bank.isRevolut ? this.#bank.name : label}`,
      subtitle: this.#subtitle,
      body: [caps.beta && betaNote(), this.#facts, this.#guideHost, this.#error, this.#takeOver],
      buttons: [this.#close, this.#primary],
      links: [this.#again, this.#forget],
      width: this.#bank.isRevolut ? 620 : 500,
    });
    this.#sheet = openSheet({ card, onDismiss: () => this.#finish(this.#guideConnected) });
    // A connected status is left alone. While the guide is open #status is null, so news from the
    // network sync is still followed up and can end the guide.
    const askUnlessConnected = () => {
      if (!this.#status?.connected) void this.ask();
    };
    // The timer serves the checking view only. If the guide has opened in the meantime, the
    // question is dropped.
    this.#askSoon = debounced(this.#sheet.signal, ASK_AGAIN_MS, () => {
      if (!this.#guide) askUnlessConnected();
    });
    // Ties the subscription and the guide to the life of the sheet, so neither outlasts it.
    until(this.#sheet.signal, bridge.onNetworkSyncChanged(askUnlessConnected), () => this.#guide?.destroy());
  }

  /**
   * More than one way out may lead here; the promise keeps the first answer it gets.
   */
  #finish(connected: boolean): void {
    this.#sheet.close();
    this.resolve(connected);
  }

  #connected(): void {
    toast(`${this.caps.label} connected`);
    this.#finish(true);
  }

  #take(status: ShownStatus | null): void {
    // The guide ends on a page of its own, which stays until the person has read it. A status that is read meanwhile may
    // know of the connection before the guide does.
    if (this.#sheet.signal.aborted || this.#guideConnected || this.#guide?.isAuthorising()) return;
    // 'checking' needs no branch of its own: statusView words it, so it goes the same way as
    // 'sheet'. An unreadable status, null, does too.
    if (status && connectSheetShows(this.#bank.isRevolut, status, this.#guide !== null) === 'guide') {
      this.#showGuide(status);
    } else {
      this.#showStatus(status);
    }
  }

  /**
   * The guide is removed before painting, as #paint returns at once while one is set.
   */
  #showStatus(status: ShownStatus | null): void {
    this.#guide?.destroy();
    this.#guide = null;
    fill(this.#guideHost);
    this.#status = status;
    this.#paint();
    // Only a configured bank has details to read. For one still being checked, each such answer
    // arranges the next question, so the polling ends by itself once the answer changes.
    if (status?.configured) void this.#readDetails(status);
    else if (status?.checking) this.#askSoon();
  }

  async #readDetails(status: ShownStatus): Promise<void> {
    // Profiles are requested only when the bank is connected or waits for a choice, and the relay
    // only for Revolut. The rest resolve to null without a call, and a failed call also gives
    // null.
    const hasProfiles = status.connected || status.needsProfileChoice;
    const [profiles, relay] = await Promise.all([
      hasProfiles ? orNull(bridge.bankProfiles(this.mcId)) : null,
      this.#bank.isRevolut ? orNull(bridge.bankRelayGet(this.mcId)) : null,
    ]);
    // The status object itself serves as the ticket. If a newer one was shown or the guide opened
    // during the reads, these details belong to the past and are dropped.
    if (status !== this.#status) return;
    this.#profiles = profiles ?? [];
    this.#relayAddress = relay?.on ? relay.ipv4 : null;
    this.#paint();
  }

  #paint(): void {
    const status = this.#status ?? null;
    // The guide owns the sheet's body, so a late repaint must not bring the facts and buttons back
    // over it.
    if (this.#guide) return;
    const view = statusView(status, this.#bank);
    const isBusy = this.#busyLabel !== null;
    const choice = {
      isRequired: status?.needsProfileChoice === true,
      isBusy,
      onUse: (profile: OfferedProfile) => this.#useProfile(profile),
    };
    // Entries that are false or null stand for boxes that do not apply to this status.
    repaint(
      this.#facts,
      view.isChecking && row({}, spinner(), muted(' Checking with Tolvik…')),
      status?.configured && statusLine(status, view.setUpBy),
      status?.configured && profilesBox(this.#profiles, choice),
      status?.configured && this.#relayAddress && relayBox(this.#relayAddress),
    );
    this.#facts.hidden = this.#facts.childElementCount === 0;
    this.#guideHost.hidden = true;
    this.#subtitle.textContent = view.subtitle;
    this.#again.hidden = !view.offersAuthoriseAgain;
    this.#forget.hidden = !view.offersForget;
    this.#primary.hidden = false;
    // While a profile must be chosen, the buttons in the list carry the emphasis, so this one
    // gives it up.
    this.#primary.classList.toggle('primary', !choice.isRequired);
    this.#primary.disabled = isBusy || view.isChecking;
    // A running operation's label goes before the one that belongs to the mode.
    setButtonLabel(this.#primary, this.#busyLabel ?? PRIMARY_LABELS[view.mode]);
  }

  #showGuide(status: ShownStatus): void {
    // Cleared even if the guide is already open: pending details then no longer match, and the
    // sync listener keeps asking.
    this.#status = null;
    // An open guide stays as it is; mounting another would throw the person back out of the step
    // they are on.
    if (this.#guide) return;
    for (const part of [this.#facts, this.#primary, this.#again, this.#forget]) part.hidden = true;
    this.#guideHost.hidden = false;
    this.#subtitle.textContent = `For ${stripBankSuffix(this.label)} — three short steps, about two minutes. Nobody at Tolvik needs to do anything.`;
    this.#guide = mountRevolutGuide({
      host: this.#guideHost,
      managedId: this.mcId,
      bank: this.#bank.name,
      onDone: () => this.#connected(),
      onAskTolvik: () => this.#askTolvik(),
      // Falls back to the status view, drawn from the status that the guide was opened with.
      onUnavailable: () => this.#showStatus(status),
      onChecking: () => {
        // Showing a status takes the guide down, without which the timer would skip its question.
        // #showStatus arranges a new question only for an unconfigured bank, so the next line
        // covers a configured one too.
        this.#showStatus({ ...status, checking: true });
        this.#askSoon();
      },
      // The guide's last page stays up until the person leaves it, so the sheet's own Close and
      // subtitle step aside and onDone finishes.
      onConnected: () => {
        this.#guideConnected = true;
        this.#close.hidden = true;
        this.#subtitle.hidden = true;
      },
    });
  }

  async #onPrimary(): Promise<void> {
    if (this.#busyLabel) return;
    this.#error.show(null);
    // Undefined means that no answer has come yet, and the button still reads 'Done', so it just
    // closes. Null, a failed read, would give 'ask' and write to Tolvik instead.
    const mode = this.#status === undefined ? 'done' : statusView(this.#status, this.#bank).mode;
    if (mode === 'ask') this.#askTolvik();
    else if (mode === 'authorise' || mode === 'connect') await this.#authorise();
    else this.#finish(this.#status?.connected === true);
  }

  /**
   * The sheet closes without waiting for the mail program. If that cannot be opened, the toast
   * gives the address to write to.
   */
  #askTolvik(): void {
    const mail = mailtoLink(INFO_EMAIL, `Please set up ${this.#bank.name} — ${this.label}`);
    bridge.openExternal(mail).catch(() => toast(`Write to ${INFO_EMAIL}`));
    this.#finish(false);
  }

  /**
   * Runs one operation at a time; a second call while one runs returns without doing anything. A
   * throw from `work` ends up in the error line, so callers need not catch it.
   */
  async #whileBusy(label: string, work: () => Promise<void>): Promise<void> {
    if (this.#busyLabel) return;
    this.#busyLabel = label;
    this.#error.show(null);
    this.#takeOver.hidden = true;
    this.#paint();
    try {
      await work();
    } catch (failure) {
      this.#error.show(ipcErrorText(failure));
      // Taking over is offered only after a failure, and only if the core allows it. The label is
      // still set during this question, so no other operation can slip in.
      this.#takeOver.hidden = !(await canTakeOver(this.mcId));
    } finally {
      // Cleared before the paint, which reads it to enable the button and restore its label.
      this.#busyLabel = null;
      this.#paint();
    }
  }

  #authorise(): Promise<void> {
    return this.#whileBusy(`Waiting for approval in ${this.#bank.name}…`, async () => {
      const answer = await bridge.bankConnectorAuthorize(this.mcId);
      if (answer.connected) return this.#connected();
      // The answer may lack setupByYou, so the known value is put beneath it; a value in the
      // answer still wins. Without this, keys that the person typed would be described as set up
      // by Tolvik.
      this.#take({ setupByYou: this.#status?.setupByYou, ...answer });
      this.#error.show(answer.detail || 'Not connected.');
      // Not awaited, so the sheet stops being busy while the explanation is open.
      if (answer.refusal) void openBankMismatchSheet(answer.refusal);
    });
  }

  /** The consent that was given for the company may come with the bank. */
  async #takeBank(): Promise<void> {
    const answer = await takeOver(this.mcId, this.label);
    if (answer?.ok === false) return this.#error.show(answer.error);
    // No answer means that nothing was taken over, and a sheet that has closed meanwhile must not
    // start an authorisation.
    if (!answer || this.#sheet.signal.aborted) return;
    // Read afresh, because the status on screen dates from before the takeover. One that cannot be
    // read counts as not connected and leads on to authorising.
    const status = await orNull(bridge.bankConnectorStatus(this.mcId));
    return status?.connected ? this.#connected() : this.#authorise();
  }

  async #useProfile({ id, name, refusal: closed }: OfferedProfile): Promise<void> {
    // A profile may carry its own refusal. It is shown as it is, and the core is not asked.
    if (closed) return this.#error.show(closed);
    // A profile in use makes this a switch, which clears stored data and is confirmed first. A
    // first choice has nothing to switch from and goes straight on.
    const isSwitch = this.#profiles.some(({ current }) => current);
    if (isSwitch && !(await confirmSwitch(name))) return;
    await this.#whileBusy(isSwitch ? 'Switching profile…' : 'Selecting company…', async () => {
      const { status, cleared, refusal } = await bridge.bankUseProfile(this.mcId, id);
      // The refused answer still brings a status, which is shown before the reason is put on the
      // sheet.
      if (refusal) {
        this.#take(status);
        this.#error.show(refusalTitle(refusal));
        return void openBankMismatchSheet(refusal);
      }
      // With cleared at 40 the toast speaks of 40 stored rows and of refreshing; with 0 it just
      // names the profile.
      toast(cleared > 0 ? `Now ${name} — ${cleared} stored rows cleared, refresh to re-sync` : `Now ${name}`);
      // A switch keeps the sheet open so that the new state can be seen. A first choice that
      // completes the connection closes it with true.
      if (isSwitch || !status.connected) return this.#take(status);
      toast(`${this.caps.label} connected · ${name}`);
      this.#finish(true);
    });
  }

  /**
   * Does not use #whileBusy: a failure leaves the shown status untouched and gets wording of its
   * own.
   */
  async #forgetKeys(): Promise<void> {
    try {
      await bridge.bankConnectorForget(this.mcId);
    } catch (failure) {
      return this.#error.show(`The keys could not be forgotten: ${ipcErrorText(failure)}`);
    }
    // Null shows the 'ask' view, and as it is neither configured nor checking, no further read
    // follows.
    this.#showStatus(null);
    // The link that was just clicked is now hidden, so the keyboard focus is moved to a button
    // that remains.
    this.#close.focus();
    toast('The keys typed on this Mac are forgotten');
  }
}

function confirmSwitch(name: string): Promise<boolean> {
  return confirmSheet({
    title: `Point this account at “${name}”?`,
    message: `Balances and history belong to a profile, so the stored ledger for this account is cleared and re-synced from ${name}.`,
    confirmLabel: 'Switch profile',
  });
}
