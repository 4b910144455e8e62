/** What the screen shows before the first question. */
import type { ChatEntry } from '#core/ask/chats';
import type { AskWelcome } from '#core/ask/welcome';
import { type Child, el } from '#pages/kit/el';
import { keepVesselName } from '#pages/kit/format';
import { NOT_SET_UP, PROMISE } from '#shared/ask-words';
import { lastUsedWords, STARTERS } from './words';

const FALLBACK_LEDE = `I read every line of this company’s records. ${PROMISE}`;
/**
 * Caps the list on the welcome only; the menu of earlier chats lists all that it reads.
 */
const CHATS_SHOWN = 6;

/**
 * The screen passes these in, so that the view holds no chat state and only reports what was
 * pressed.
 */
interface WelcomeActs {
  ask(question: string): void;
  openChat(chatId: string): void;
}

function twoLineButton(className: string, first: string, second: string, onClick: () => void): HTMLElement {
  const control = el(
    'button',
    { type: 'button', class: className },
    el('b', { title: first }, first),
    el('small', {}, second),
  );
  control.addEventListener('click', onClick);
  return control;
}

/**
 * Takes the first six in the order given, so nine chats make six rows. Without chats it gives
 * false, and the heading does not stand over nothing.
 */
function earlierChats(chats: readonly ChatEntry[], acts: WelcomeActs): Child {
  const rows = chats
    .slice(0, CHATS_SHOWN)
    .map(({ id, title, updatedAt }) =>
      twoLineButton('ask-chat', title, lastUsedWords(updatedAt), () => acts.openChat(id)),
    );
  return rows.length > 0 && el('div', { class: 'ask-earlier' }, el('div', { class: 'ask-label' }, 'Earlier'), rows);
}

/** `card` is null when it could not be read. Whoever may not read the ledger is offered no question: none has an answer. */
export function welcomeView(company: string, card: AskWelcome | null, mayAsk: boolean, acts: WelcomeActs): Child[] {
  const starters = STARTERS.map(({ question, line }) =>
    twoLineButton('ask-starter', question, line, () => acts.ask(question)),
  );
  // A part that does not apply is false or empty in this list. The notice about setting up needs
  // an explicit false: a null card yields undefined there, so a failed read falls back to the
  // general sentence and does not claim that anything is missing.
  return [
    el('h2', {}, `What would you like to know about ${keepVesselName(company)}?`),
    el('p', { class: 'ask-lede' }, card?.sentence ?? FALLBACK_LEDE),
    card?.ready === false && el('p', { class: 'ask-not-set-up' }, NOT_SET_UP),
    mayAsk && el('div', { class: 'ask-starters' }, starters),
    earlierChats(card?.chats ?? [], acts),
  ];
}
