import type { ModelAnswer } from '#sandbox/model/prompt';

const ILLEGIBLE = { documentType: 'unknown', confidence: 0.2 };

export const readerAnswer: ModelAnswer = {
  name: 'reader',
  matches: ({ text }) => text.startsWith('Extract the fields below') && text.includes('"paymentNarrative"'),
  answer: ({ files }) => files[0]?.reading ?? ILLEGIBLE,
};
