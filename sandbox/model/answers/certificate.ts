import type { ModelAnswer } from '#sandbox/model/prompt';
import { certificateInside } from '#sandbox/model/samples/certificate';

export const certificateAnswer: ModelAnswer = {
  name: 'certificate',
  matches: ({ system }) => system.startsWith("You read one seafarer's certificate"),
  answer: ({ files: [file] }) =>
    (file && certificateInside(file.bytes)) ?? 'I cannot make out a certificate in this file.',
};
