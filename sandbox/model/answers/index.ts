import type { ModelAnswer } from '#sandbox/model/prompt';
import { certificateInside } from '#sandbox/model/samples/certificate';
import { askAnswer } from './ask';
import { companyAnswers } from './company';
import { contractAnswer } from './contract';
import { counterpartyAnswer } from './counterparty';
import { merchantsAnswer } from './merchants';
import { reconcileAnswers } from './reconcile';

const ILLEGIBLE = { documentType: 'unknown', confidence: 0.2 };

const readerAnswer: ModelAnswer = {
  name: 'reader',
  matches: ({ text }) => text.startsWith('Extract the fields below') && text.includes('"paymentNarrative"'),
  answer: ({ files }) => files[0]?.reading ?? ILLEGIBLE,
};

const certificateAnswer: ModelAnswer = {
  name: 'certificate',
  matches: ({ system }) => system.startsWith("You read one seafarer's certificate"),
  answer: ({ files: [file] }) =>
    (file && certificateInside(file.bytes)) ?? 'I cannot make out a certificate in this file.',
};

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
