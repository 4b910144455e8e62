/** The chat with the assistant, as a tab of the shell or as a sheet. */
import './ask.css';
import { History, Plus } from 'lucide';
import type { AskAnswer } from '#core/ask/answer/record';
import { can } from '#pages/companies/access';
import { brandMark } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { until } from '#pages/kit/lifetime';
import { openMenu } from '#pages/kit/menu';
import { closePopover, isPopoverOpen } from '#pages/kit/popover';
import { emptyState } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { toast, toastError } from '#pages/kit/toast';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { MountContext } from '#pages/navigation/modules';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { DOCUMENT_QUESTION, WENT_WRONG } from '#shared/ask-words';
import { answerCard, errorCard } from './answer-card';
import { composer } from './composer';
import { paymentPanel } from './payment-panel';
import { welcomeView } from './welcome';
import { lastUsedWords } from './words';

const TITLE = 'Ask Tolvik';
const TITLE_CHIP = 'Reads every line of this company · changes nothing';
const EDITION_NOTICE =
  'Ask Tolvik works in Tolvik Quendrill and the Thistlecomb, where the company’s records are read.';
const DISCLAIMER =
  'Tolvik answers from this company’s own records and shows what it read. It never pays, moves or changes anything.';
/** On a narrower stage an opened payment would cover the answer. */
const ROOM_FOR_PANEL = 940;

/**
 * Without an attachment name the bubble holds the question alone.
 */
function personTurn(question: string, attached: string | null | undefined): HTMLElement {
  return el('div', { class: 'ask-bubble' }, question, attached && el('small', {}, `Attached: ${attached}`));
}

function assistantTurn(content: Content): HTMLElement {
  return el('div', { class: 'ask-turn' }, el('span', { class: 'ask-mark' }, brandMark(16)), content);
}

/**
 * Holds one conversation about one company. showWelcome, ask and #openChat each start with
 * #turnTo, which outdates the reads begun before, and test after their own read whether the person
 * is still there. The scroller shows either the welcome or the turns with their follow-ups, and
 * #enterChat makes the change from the first to the second.
 */
class AskScreen {
  readonly #surface: Surface;
  readonly #mcId: number;
  readonly #composer: ReturnType<typeof composer>;
  readonly #panel: ReturnType<typeof paymentPanel>;
  readonly #welcome = el('div', { class: 'ask-welcome' });
  /** The head's Refresh would clear the conversation, as it would a form that is being filled in. */
  readonly #turns = el('div', { class: 'ask-turns', role: 'log', 'aria-label': 'Conversation', 'data-unsaved': '' });
  readonly #followUps = el('div', { class: 'ask-follow-ups' });
  readonly #scroller = el('div', { class: 'ask-scroller' });
  /**
   * One element for all questions: ask() places it in the waiting turn, and the listener in the
   * constructor writes each step into it.
   */
  readonly #progress = el('span', { role: 'status' });
  readonly #earlier = button('Earlier chats', { icon: History, onClick: () => this.#offerEarlierChats() });
  readonly #newChat = button('New chat', { kind: 'primary', icon: Plus, onClick: () => this.showWelcome() });
  /**
   * Stands in until showWelcome has read the name.
   */
  #company = 'this company';
  /**
   * Null means that the next question begins a new chat. The first answer brings the id that later
   * questions are sent with.
   */
  #chatId: string | null = null;
  #isAsking = false;
  /** Counts what the person has turned to, so that a read for something earlier is dropped. */
  #view = 0;

  constructor(surface: Surface, mcId: number) {
    this.#surface = surface;
    this.#mcId = mcId;
    // The company's id is part of the place, so that a question begun for company 7 is kept under
    // "ask 7" and does not turn up at another company.
    this.#composer = composer(`ask ${mcId}`, (text) => void this.ask(text));
    this.#panel = paymentPanel({ surface, mcId, beginQuestion: (words) => this.#beginQuestion(words) });
    const foot = el('div', { class: 'ask-foot' }, this.#composer.element, el('p', {}, DISCLAIMER));
    surface.root.classList.add('ask');
    fill(surface.root, el('div', { class: 'ask-chat-column' }, this.#scroller, foot), this.#panel.element);
    surface.actions.prepend(this.#earlier, this.#newChat);
    if (surface.kind === 'sheet') surface.footer.append(button('Close', { onClick: () => surface.close() }));
    // Progress arrives for whichever company is being asked about, so steps of the others are
    // passed over.
    const stop = bridge.onAskProgress((progress) => {
      if (progress.mcId === mcId) this.#progress.textContent = progress.step;
    });
    // The listener is outside the surface and would outlive it if it were not stopped with the
    // signal.
    until(surface.signal, stop);
  }

  /**
   * Draws the mark and the field's invitation at once, then reads the card and draws the rest. A
   * failed read gives a null card, for which welcomeView has its own words.
   */
  async showWelcome(): Promise<void> {
    const isCurrent = this.#turnTo();
    const mark = el('span', { class: 'ask-mark' }, brandMark(28));
    const invite = () => (this.#composer.field.placeholder = `Ask anything about ${this.#company}…`);
    // Forgets the former chat, so that a question asked from here is not added to it.
    this.#chatId = null;
    this.#panel.hide();
    fill(this.#turns);
    fill(this.#welcome, mark);
    fill(this.#scroller, this.#welcome);
    invite();
    const card = await bridge.askWelcome(this.#mcId).catch(() => null);
    // Kept even when the person has moved on, as the name holds for the company whatever is being
    // shown. A missing name leaves the last one known.
    this.#company = card?.company || this.#company;
    if (!isCurrent()) return;
    invite();
    const acts = {
      ask: (question: string) => void this.ask(question),
      openChat: (id: string) => void this.#openChat(id),
    };
    fill(this.#welcome, mark, welcomeView(this.#company, card, can(this.#mcId, 'txn.read'), acts));
    this.#composer.field.focus();
  }

  /**
   * Sends one question and draws its answer. A waiting turn stands at the end of the conversation
   * during the read and is taken away whether the read succeeds, fails or is outdated.
   */
  async ask(text: string): Promise<void> {
    const question = text.trim();
    // Read before clear() further down, which lets go of the attachment.
    const attachment = this.#composer.attachment();
    // One question runs at a time. Text or a document is enough: a document alone is sent with an
    // empty question, while the bubble shows DOCUMENT_QUESTION.
    if (this.#isAsking || (!question && !attachment)) return;
    const isCurrent = this.#turnTo();
    const asked = personTurn(question || DOCUMENT_QUESTION, attachment?.name);
    const waiting = assistantTurn(el('div', { class: 'ask-waiting' }, el('i'), el('i'), el('i'), this.#progress));
    // The shared element still carries the last step of the question before.
    this.#progress.textContent = 'Reading…';
    this.#enterChat();
    this.#composer.clear();
    this.#turns.append(asked, waiting);
    this.#setAsking(true);
    waiting.scrollIntoView({ block: 'end' });
    try {
      const answer = await bridge.askQuery(this.#mcId, {
        chatId: this.#chatId,
        question,
        attachment: attachment?.path,
      });
      if (!isCurrent()) return;
      // An answer without an id leaves the conversation under the one it had.
      this.#chatId = answer.chatId || this.#chatId;
      const turn = this.#addAnswer(answer);
      // Opens the answer's first payment beside it by clicking its row, where there is room: a
      // width of 940 is enough, 939 is not. An answer without such a row opens nothing.
      if (this.#surface.root.clientWidth >= ROOM_FOR_PANEL) turn.querySelector<HTMLElement>('.ask-row')?.click();
    } catch (error) {
      this.#turns.append(assistantTurn(errorCard(ipcErrorText(error, WENT_WRONG))));
    } finally {
      waiting.remove();
      this.#setAsking(false);
      // Scrolls and takes the focus only while this chat is still the one in view.
      if (isCurrent()) this.#settleOn(asked);
    }
  }

  /** Answers a test of whether the person is still there. */
  #turnTo(): () => boolean {
    closePopover();
    // Each call takes a new number and returns a test bound to it. If a read starts as view 4 and
    // the person opens a chat, the count becomes 5 and the test for 4 is false from then on. It is
    // also false once the surface has closed.
    const view = ++this.#view;
    return () => view === this.#view && !this.#surface.signal.aborted;
  }

  /** Another chat cannot be opened meanwhile, or the answer would be drawn into it. */
  #setAsking(isAsking: boolean): void {
    this.#isAsking = isAsking;
    // Only these three are disabled. A question from any other place is turned away by #isAsking
    // in ask().
    for (const control of [this.#composer.send, this.#earlier, this.#newChat]) control.disabled = isAsking;
  }

  /**
   * Makes ready for turns to be appended. The former follow-ups go, since they belong to the
   * answer before.
   */
  #enterChat(): void {
    this.#composer.field.placeholder = `Ask about ${this.#company}…`;
    fill(this.#followUps);
    // Turns already on the page stay where they are; only the welcome has to make way.
    if (!this.#turns.isConnected) fill(this.#scroller, this.#turns, this.#followUps);
  }

  /** An answer's sentence stands at its top, so a long one is shown from its question and not from its end. */
  #settleOn(question: HTMLElement | undefined): void {
    question?.scrollIntoView({ block: 'start' });
    this.#composer.field.focus();
  }

  /**
   * Draws an answer at the end and replaces the follow-ups with its own. When a stored chat is
   * drawn answer by answer, those of the last one are left.
   */
  #addAnswer(answer: AskAnswer): HTMLElement {
    // openPeek can be handed over bare because it closes over the panel's state and does not use
    // `this`.
    const host = { mcId: this.#mcId, signal: this.#surface.signal, openPeek: this.#panel.openPeek };
    const turn = assistantTurn(answerCard(host, answer));
    this.#turns.append(turn);
    fill(
      this.#followUps,
      answer.followUps.map((followUp) => button(followUp, { onClick: () => void this.ask(followUp) })),
    );
    return turn;
  }

  #beginQuestion(words: string): void {
    const { field } = this.#composer;
    field.value = words;
    field.focus();
    // Puts the caret after the words, so that typing continues the sentence.
    field.setSelectionRange(words.length, words.length);
  }

  async #offerEarlierChats(): Promise<void> {
    // A second press on the button closes the menu instead of reading again.
    if (isPopoverOpen(this.#earlier)) return closePopover();
    // Noted without counting up: looking at the list is no change of view and must not outdate an
    // answer that is being awaited. If the view changes during the read, the menu is not opened.
    const view = this.#view;
    const { chats } = await bridge.askWelcome(this.#mcId);
    if (view !== this.#view || this.#surface.signal.aborted) return;
    const entries = chats.map(({ id, title, updatedAt }) => {
      return { label: title, hint: lastUsedWords(updatedAt), onSelect: () => this.#openChat(id) };
    });
    // Takes the place of the entries when there are none; with at least one chat it is false.
    const none = chats.length === 0 && {
      label: 'No earlier chats about this company yet.',
      disabled: true,
      onSelect: closePopover,
    };
    openMenu(this.#earlier, [{ heading: 'Earlier' }, ...entries, none], { label: 'Earlier chats', align: 'end' });
  }

  /**
   * The present conversation is cleared only when there are answers to draw. Until then, and if
   * the chat turns out empty, it stays as it is.
   */
  async #openChat(chatId: string): Promise<void> {
    const isCurrent = this.#turnTo();
    const answers = await bridge.askChat(this.#mcId, chatId).catch((error) => toastError(error));
    if (!answers || !isCurrent()) return;
    if (answers.length === 0) return toast('That chat is empty');
    this.#chatId = chatId;
    this.#panel.hide();
    // The old turns are emptied before #enterChat, which leaves turns that are already on the page
    // untouched.
    fill(this.#turns);
    this.#enterChat();
    // Ends up as the newest question, to which #settleOn then scrolls.
    let lastAsked: HTMLElement | undefined;
    for (const answer of answers) {
      lastAsked = personTurn(answer.question, answer.sources.attachment);
      this.#turns.append(lastAsked);
      this.#addAnswer(answer);
    }
    this.#settleOn(lastAsked);
  }
}

/**
 * The tab and the sheet both come through here. A view-only edition gets the notice, and no
 * AskScreen is made, so nothing is read or listened to.
 */
async function renderCopilot(surface: Surface, mcId: number, firstQuestion = ''): Promise<void> {
  surface.setTitle(TITLE, TITLE_CHIP);
  if (isViewOnlyEdition()) return fill(surface.root, emptyState({ text: EDITION_NOTICE }));
  const screen = new AskScreen(surface, mcId);
  await screen.showWelcome();
  // The welcome has been drawn by now, and the surface may have closed meanwhile. An empty
  // question with nothing attached returns at once from ask().
  if (!surface.signal.aborted) void screen.ask(firstQuestion);
}

/** A question costs money, so the one in a route is not asked again when the screen is only drawn anew. */
export function mountAsk(surface: Surface, { mcId, params, origin }: MountContext): Promise<void> {
  // A route without `q` gives undefined, which the default turns into an empty question.
  return renderCopilot(surface, mcId, origin === 'user' ? params.q : '');
}

/**
 * Prefers the shell's tab and builds a sheet only where the shell declines. No first question is
 * passed.
 */
export async function openCopilot(mcId: number): Promise<void> {
  if (openInShell('ask', mcId)) return;
  await renderCopilot(sheetSurface({ title: TITLE, chip: TITLE_CHIP, width: 1100, height: 760 }), mcId);
}
