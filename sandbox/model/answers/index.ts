import type { ModelAnswer } from '#sandbox/model/prompt';
import { counterpartyAnswer } from './counterparty';
import { merchantsAnswer } from './merchants';
import { readerAnswer } from './reader';
import { reconcileAnswers } from './reconcile';

/** The answer to each of the app's prompts, one line each. The first that matches is given. */
export const ANSWERS: ModelAnswer[] = [
  { name: 'ping', matches: ({ text }) => text === 'ping', answer: () => 'ok' },
  readerAnswer,
  merchantsAnswer,
  counterpartyAnswer,
  ...reconcileAnswers,
];
