import { SERVICE_NAME } from '#shared/addresses';
import { errorCode, errorText } from '#shared/errors';
import { WebbankError } from '../errors';

const FAILURES = {
  RELAY_UNREACHABLE: {
    status: 503,
    sentence: "Tolvik's fixed address isn't answering, so Revolut is paused. Try again in a few minutes.",
  },
  RELAY_REFUSED: { status: 407, sentence: "You can't use Tolvik's fixed address for this company." },
  RELAY_SIGN_IN: { status: 407, sentence: `Sign in to ${SERVICE_NAME} to use Tolvik's fixed address.` },
} as const;

/** A failure of the relay as the person sees it. */
export function relayFailure(code: keyof typeof FAILURES): WebbankError {
  return new WebbankError(FAILURES[code].sentence, FAILURES[code].status, code);
}

/** What went wrong on the way, for the log. It never holds the pass. */
export class RelayError extends Error {
  override readonly name = 'RelayError';
  readonly kind: 'pass' | 'unreachable';
  readonly detail: string;

  constructor(detail: string, kind: RelayError['kind'] = 'unreachable') {
    super(kind === 'pass' ? `relay refused the pass (${detail})` : `relay: ${detail}`);
    this.kind = kind;
    this.detail = detail;
  }
}

export function causeOf(error: unknown): string {
  return errorCode(error) ?? errorText(error, 120);
}
