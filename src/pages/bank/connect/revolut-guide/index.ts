/** Connects Revolut Business in three steps: add our certificate there, paste its Client ID here, authorise. */
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { debounced } from '#pages/kit/lifetime';
import { loadingState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { isClientId, type RevolutCopyLine } from '#shared/revolut-setup';
import { openBankMismatchSheet } from '../mismatch';
import { connectedWords, FRESH_GUIDE, type GuideState, type KeptKeys } from './model';
import { connectedPage, type GuideView, guideView } from './view';

/**
 * How long the typing must pause before the Client ID is saved.
 */
const SAVE_AFTER_MS = 500;

interface GuideOptions {
  host: HTMLElement;
  managedId: number;
  bank: string;
  onDone(): void;
  onAskTolvik(): void;
  /** No certificate could be had. */
  onUnavailable(): void;
  /** Keys that the maker set up are on their way. */
  onChecking(): void;
  /** The guide now shows its last page. */
  onConnected(): void;
}

export interface MountedGuide {
  /** The person is approving the connection, or its answer is on the way. */
  isAuthorising(): boolean;
  /**
   * Ends the focus listener and all painting. A bridge call already on its way is not cancelled.
   */
  destroy(): void;
}

/**
 * Returns at once with the loading state on the page; load fills in the rest or calls one of the
 * callbacks. The busy flag is read at each call, so the answer is current.
 */
export function mountRevolutGuide(options: GuideOptions): MountedGuide {
  const life = new AbortController();
  const guide = new RevolutGuide(options, life.signal);
  void guide.load();
  return { isAuthorising: () => guide.isBusy, destroy: () => life.abort() };
}

/**
 * Keeps one state object, which the handlers change through #set, and every change repaints the
 * view. Several handlers wait for the bridge, so they check again afterwards whether their result
 * still fits the state.
 */
class RevolutGuide {
  #state = FRESH_GUIDE;
  /** Null while there are no steps on the page. */
  #view: GuideView | null = null;
  readonly #saveSoon: (clientId: string) => void;

  constructor(
    private readonly options: GuideOptions,
    private readonly signal: AbortSignal,
  ) {
    this.#saveSoon = debounced(signal, SAVE_AFTER_MS, (clientId) => void this.#save(clientId));
    // Coming back to the window is the moment when a Client ID copied in Revolut may be on the
    // clipboard.
    window.addEventListener('focus', () => this.#fillFromClipboard(), { signal });
    fill(options.host, loadingState());
  }

  get isBusy(): boolean {
    return this.#state.busy;
  }

  /**
   * Also runs again after a reset, when it builds a new view from the new setup. A guide destroyed
   * during the wait calls no callback.
   */
  async load(): Promise<void> {
    const { managedId, bank, host, onUnavailable, onChecking, onAskTolvik } = this.options;
    const setup = await orNull(bridge.bankRevolutPrepare(managedId));
    if (this.signal.aborted) return;
    if (!setup) return onUnavailable();
    if ('checking' in setup) return onChecking();
    if (setup.connected) return this.#showConnected(null);
    this.#view = guideView(bank, setup, {
      openRevolut: () => this.#openRevolut(setup.settingsUrl),
      copy: (line) => this.#copy(line),
      type: (text) => this.#type(text.trim()),
      authorise: () => this.#authorise(),
      askTolvik: onAskTolvik,
      startAgain: () => this.#startAgain(),
    });
    const { wentToRevolut, clientId } = setup;
    // Painted before it is put on the page, so the steps never appear unmarked. A setup without a
    // Client ID gives '' and clientIdSaved false.
    this.#set({ ...FRESH_GUIDE, wentToRevolut, clientId: clientId ?? '', clientIdSaved: Boolean(clientId) });
    fill(host, this.#view.element);
  }

  /**
   * After destroy the state still changes but nothing is painted; without a view the same holds.
   */
  #set(change: Partial<GuideState>): void {
    this.#state = { ...this.#state, ...change };
    if (!this.signal.aborted) this.#view?.paint(this.#state);
  }

  /**
   * Keys are null when load finds the bank already connected. Dropping the view first makes later
   * saves, clipboard reads and repaints do nothing to the last page.
   */
  #showConnected(keys: KeptKeys | null): void {
    const { host, bank, onConnected, onDone } = this.options;
    this.#view = null;
    onConnected();
    fill(host, connectedPage(connectedWords(bank, keys), onDone));
    host.querySelector('button')?.focus();
  }

  async #openRevolut(address: string): Promise<void> {
    await bridge.openExternal(address).catch(() => {
      toast(`Could not open Revolut — open ${new URL(address).host} in your browser`, { tone: 'error' });
    });
    // Must be tested before the next line sets the flag, so the first visit is reported and later
    // ones are not. The flag is set even if the browser did not open, since the message asks the
    // person to go there by hand.
    if (!this.#state.wentToRevolut) void orNull(bridge.bankRevolutOpened(this.options.managedId));
    this.#set({ wentToRevolut: true });
  }

  async #copy({ id }: RevolutCopyLine): Promise<void> {
    const isCopied = await orNull(bridge.bankRevolutCopy(this.options.managedId, id));
    if (isCopied) this.#set({ wentToRevolut: true, copied: [...this.#state.copied, id] });
    else toast('Could not copy — select it and copy by hand', { tone: 'error' });
  }

  /**
   * Gets trimmed text. Adding a space after a clipboard ID leaves it equal to the old one, so the
   * clipboard caption stays; any real edit removes it. Emptying the field also clears the saved
   * mark.
   */
  #type(clientId: string): void {
    const { fromClipboard, clientIdSaved, clientId: before } = this.#state;
    this.#set({
      clientId,
      fromClipboard: fromClipboard && clientId === before,
      clientIdSaved: clientIdSaved && clientId !== '',
      failure: null,
    });
    this.#saveSoon(clientId);
  }

  /** Authorising saves the Client ID itself. */
  async #save(clientId: string): Promise<void> {
    // Asked before the call and again after it. If the answer for one text arrives when the field
    // holds another, or while authorising, it is dropped and cannot mark the wrong text as saved
    // or failed.
    const isWanted = () => clientId === this.#state.clientId && !this.#state.busy && this.#view !== null;
    if (!isClientId(clientId) || !isWanted()) return;
    const saved = await orRefusal(bridge.bankRevolutClientId(this.options.managedId, clientId));
    if (isWanted()) this.#set(saved.ok ? { clientIdSaved: true } : { failure: { text: saved.error } });
  }

  async #fillFromClipboard(): Promise<void> {
    // The clipboard may fill an empty field or replace what it filled itself, but not text the
    // person typed. The check is repeated after the read because typing can start meanwhile.
    const mayFill = () => this.#view && !this.#state.busy && (this.#state.fromClipboard || !this.#state.clientId);
    if (!mayFill()) return;
    const clientId = await orNull(bridge.bankRevolutClipboard());
    if (!clientId || clientId === this.#state.clientId || !mayFill()) return;
    // Not saved at this point: the person is first asked to check it, and authorising passes it
    // on.
    this.#set({ clientId, fromClipboard: true, failure: null });
  }

  async #authorise(): Promise<void> {
    const { busy, clientId } = this.#state;
    // Enter in the field reaches this as well as the button, so a second run or an invalid ID has
    // to be stopped here.
    if (busy || !isClientId(clientId)) return;
    this.#set({ busy: true, failure: null });
    try {
      const answer = await bridge.bankRevolutConnect(this.options.managedId, clientId);
      if (this.signal.aborted) return;
      if (answer.ok) return this.#showConnected(answer);
      this.#set({ failure: answer });
      // Not waited for, so the guide stops being busy while the sheet is still open.
      if (answer.refusal) void openBankMismatchSheet(answer.refusal);
    } catch (error) {
      this.#set({ failure: { text: ipcErrorText(error) } });
    } finally {
      // Runs after the early returns too. On success the view is already gone, so this only makes
      // isAuthorising false again.
      this.#set({ busy: false });
    }
  }

  /**
   * A refused reset leaves the steps and the typed ID as they were. After a successful one the old
   * steps are painted blank until load replaces them.
   */
  async #startAgain(): Promise<void> {
    if (this.#state.busy) return;
    const reset = await orRefusal(bridge.bankRevolutReset(this.options.managedId));
    if (!reset.ok) return this.#set({ failure: { text: reset.error || 'Could not start again.' } });
    this.#set(FRESH_GUIDE);
    await this.load();
  }
}
