import type { ModelAnswer } from '#sandbox/model/prompt';
import { askAnswer } from './ask';
import { certificateAnswer } from './certificate';
import { companyAnswers } from './company';
import { contractAnswer } from './contract';
import { counterpartyAnswer } from './counterparty';
import { merchantsAnswer } from './merchants';
import { readerAnswer } from './reader';
import { reconcileAnswers } from './reconcile';

/** The answer to each of the app's prompts, one line each. The first that matches is given. */
export const ANSWERS: ModelAnswer[] = [
  { name: 'ping', matches: ({ text }) => text === 'ping', answer: () => 'ok' },
  certificateAnswer,
  askAnswer,
  readerAnswer,
  merchantsAnswer,
  counterpartyAnswer,
  contractAnswer,
  ...companyAnswers,
  ...reconcileAnswers,
];
