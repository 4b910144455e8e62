/*
 * Defines the state of the Revolut guide and turns it into marks and sentences, without touching
 * the page or the bridge. RevolutGuide holds the state and replaces it with changed copies,
 * starting from FRESH_GUIDE. At each paint the view asks here for the current step, its marks, the
 * caption and the failure text.
 */
import type { RevolutConnectAnswer } from '#core/bank/revolut/setup/connect';
import { SERVICE_NAME } from '#shared/addresses';
import { isClientId, type RevolutCopyLine, type RevolutStep, revolutStep } from '#shared/revolut-setup';

export const REVOLUT_PLAN_SENTENCE = 'Revolut’s API needs the Grow plan or above.';

const CERTIFICATE_BEGINS = '-----BEGIN CERTIFICATE-----';

export type StepMark = 'done' | 'now' | 'todo';
export type KeptKeys = Pick<Extract<RevolutConnectAnswer, { ok: true }>, 'kept' | 'macOnlyWhy'>;

export interface GuideState {
  wentToRevolut: boolean;
  /** What the field holds, trimmed. */
  clientId: string;
  clientIdSaved: boolean;
  fromClipboard: boolean;
  copied: readonly RevolutCopyLine['id'][];
  busy: boolean;
  /**
   * With plan the text gains the sentence about Revolut's plans; with startAgain the link to start
   * again stands out.
   */
  failure: { text: string; plan?: boolean; startAgain?: boolean } | null;
}

export const FRESH_GUIDE: GuideState = {
  wentToRevolut: false,
  clientId: '',
  clientIdSaved: false,
  fromClipboard: false,
  copied: [],
  busy: false,
  failure: null,
};

/**
 * One mark for each step of the page, in page order.
 */
const MARKS: Record<RevolutStep, readonly [StepMark, StepMark, StepMark]> = {
  revolut: ['now', 'todo', 'todo'],
  clientId: ['done', 'now', 'todo'],
  authorise: ['done', 'done', 'now'],
  connected: ['done', 'done', 'done'],
};

export function revolutRows(step: RevolutStep): readonly [StepMark, StepMark, StepMark] {
  return MARKS[step];
}

/**
 * Connected is fixed at false because a connected bank gets a page of its own instead of the
 * steps.
 */
export function stepOf({ clientId, clientIdSaved, wentToRevolut }: GuideState): RevolutStep {
  return revolutStep({ connected: false, clientIdSaved, typed: isClientId(clientId), wentToRevolut });
}

/**
 * Shows just the opening line; text without that line gives an empty preview.
 */
export function certificatePreview(pem: string): string {
  return pem.includes(CERTIFICATE_BEGINS) ? `${CERTIFICATE_BEGINS} …` : '';
}

export function clientIdCaption({ clientId, clientIdSaved, fromClipboard }: GuideState): {
  text: string;
  isBad?: true;
} {
  // Comes first, so even a well-formed ID from the clipboard carries the request to check it.
  if (fromClipboard)
    return { text: 'Using the text you copied — check it is the Client ID Revolut shows, then Authorise.' };
  if (clientIdSaved || isClientId(clientId)) return { text: '' };
  if (clientId) return { text: 'That does not look like a Client ID.', isBad: true };
  return { text: 'Revolut shows it once the certificate is added.' };
}

export function failureWords({ failure }: GuideState): string | null {
  // Without plan the failure's own text is enough, and no failure gives null.
  if (!failure?.plan) return failure?.text ?? null;
  return `${failure.text}\nIf Revolut said the API is not available to you: ${REVOLUT_PLAN_SENTENCE} Everything you did here is kept.`;
}

export function connectedWords(bank: string, keys: KeptKeys | null): string {
  return `${bank} is connected — its accounts and history are loading. ${whereKept(keys)}`;
}

function whereKept(keys: KeptKeys | null): string {
  // Anything but 'mac' counts as kept by Tolvik, null included.
  if (keys?.kept !== 'mac') return 'Tolvik keeps the keys, so every Mac of the company has them.';
  return keys.macOnlyWhy === 'cannot-store'
    ? `${SERVICE_NAME} could not keep the keys yet, so they stay on this Mac.`
    : 'Kept on this Mac only.';
}
