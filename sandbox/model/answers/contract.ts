import type { ModelAnswer } from '#sandbox/model/prompt';
import { contractInside } from '#sandbox/model/samples/contract';

export const contractAnswer: ModelAnswer = {
  name: 'contract',
  matches: ({ text }) => text.startsWith('Extract the payroll terms'),
  answer({ files: [file] }) {
    const contract = file && contractInside(file.bytes);
    if (!contract) return 'I cannot make out an employment contract in this file.';
    const sure = Object.fromEntries(Object.keys(contract).map((field) => [field, 0.96]));
    // The paper names its pay day only "as a rule".
    return { ...contract, confidence: { ...sure, payDay: 0.45 } };
  },
};
