/*
 * Hands two bridge calls on to the code behind them, dropping the sender and reducing the link and
 * the title to plain text first.
 */
import type { Operations, Sender } from '#bridge/operations';
import type { VerificationOp } from '#shared/company/verification';
import { text, textOrNull } from '#shared/values';
import { callVerifications } from './checks';
import { openVerification } from './window';

const LONGEST_TITLE = 80;

export const verificationOperations = {
  /** For `me` and `kycMe` the id may also be a company uid. */
  verificationsCall: (_sender: Sender, op: VerificationOp, id: number | string, arg?: unknown) =>
    callVerifications(op, id, arg),
  // Without a title the optional chain gives undefined, not null, so the default of
  // `openVerification` applies.
  verificationOpen: (_sender: Sender, url: string, title?: string) =>
    openVerification(text(url), textOrNull(title)?.slice(0, LONGEST_TITLE)),
} satisfies Operations;
