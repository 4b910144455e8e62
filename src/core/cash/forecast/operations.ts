/** The cash forecast, the funding requests and the ATM records, for a member of the company. */

import { basename } from 'node:path';
import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import { choosePaper } from '#core/company/papers/files';
import { memberCompany, NOT_MEMBER } from '#core/company/rules/source';
import { readPaper } from '#core/documents/files';
import { accessOf } from '#core/identity/access';
import type { CashSeat, CashTopUp } from '#shared/cash/forecast';
import { integerOrNull, numberOr, record, text, textOrNull } from '#shared/values';
import { type AtmPart, atmLines, atmRecord } from '../atm';
import { cancel, draft, type Payer, send } from '../funding/acts';
import type { DraftBasis } from '../funding/queue';
import { cashcalls, noCalls } from '../funding/requests';
import { type CashQuery, failedRead, readCash } from './read';
import { parseSeries, parseTopUp } from './records';
import { seatNamed } from './seat';

/**
 * Two forms pass: `qz:rec:` with exactly 64 lowercase hex digits after it, or `queued:` with at
 * least one character after it. Sending and cancelling both test against this before they act.
 */
const CALL_ID = /^(qz:rec:[0-9a-f]{64}|queued:.+)$/;
const FINGERPRINT = /^[0-9a-f]{64}$/;
const PROMPT_MAX = 160;
const NOT_A_REQUEST = 'Not a funding request';
const RECEIPTS = { name: 'Receipts', extensions: ['pdf', 'jpg', 'jpeg', 'png', 'heic'] };

const NO_SEAT: CashSeat = {
  read: false,
  prepare: false,
  rules: false,
  manager: null,
  owner: null,
  role: null,
  yacht: '',
  readOnly: true,
};

/**
 * Runs `work` only with the company that `memberCompany` finds for the id. On null it gives back
 * `outsider`, which each operation picks in the shape of its own answer, so a caller needs no
 * separate case for a non-member.
 */
async function asMember<Result, Outsider>(
  id: number,
  outsider: Outsider,
  work: (primary: number) => Result | Promise<Result>,
): Promise<Result | Outsider> {
  const primary = memberCompany(id);
  return primary === null ? outsider : work(primary);
}

/**
 * Builds the basis anew from untyped input, so only these six fields go on to `draft`. A missing
 * or malformed `inputs_sha` voids the whole basis, while an empty currency only falls back to EUR.
 */
function basisOf(answer: unknown): DraftBasis | null {
  const { inputs_sha, floor_minor, as_of, as_of_at, series, currency } = record(answer);
  if (typeof inputs_sha !== 'string' || !FINGERPRINT.test(inputs_sha)) return null;
  return {
    inputs_sha,
    floor_minor: integerOrNull(floor_minor),
    as_of: text(as_of),
    as_of_at: textOrNull(as_of_at),
    series: parseSeries(series),
    currency: text(currency) || 'EUR',
  };
}

function payerOf(to: unknown): Payer | null {
  const { email, name } = record(to);
  return typeof email === 'string' ? { email, name: textOrNull(name) } : null;
}

/**
 * A bad amount falls back to 0 and the share stays in the list, so `atmRecord` gets as many parts
 * as the caller sent.
 */
function partOf(share: unknown): AtmPart {
  const { line, amount_minor, receipt } = record(share);
  return { line: text(line), amount_minor: numberOr(amount_minor, 0), receipt: text(receipt) };
}

export const cashForecastOperations = {
  cash: (_sender: Sender, id: number, query?: CashQuery) =>
    asMember(id, failedRead(NOT_MEMBER.error), (primary) => readCash(primary, record(query))),
  // Only a literal `true` forces; 1 or 'true' counts as no.
  cashcalls: (_sender: Sender, id: number, force?: boolean) =>
    asMember(id, noCalls(NOT_MEMBER.error), (primary) => cashcalls(primary, force === true)),
  cashSeat: (_sender: Sender, id: number) => asMember(id, NO_SEAT, seatNamed),

  cashcallDraft: (_sender: Sender, id: number, topup: CashTopUp, answer: DraftBasis): ReturnType<typeof draft> =>
    asMember(id, NOT_MEMBER, async (primary) => {
      // Both are parsed first, and a null from either one refuses the draft.
      const [proposed, basis] = [parseTopUp(topup), basisOf(answer)];
      return proposed && basis ? draft(primary, proposed, basis) : refusal('Not a top-up of the forecast');
    }),
  cashcallSend: (_sender: Sender, id: number, call: string, to: Payer | null, what?: string): ReturnType<typeof send> =>
    asMember(id, NOT_MEMBER, async (primary) => {
      // A longer text is cut, not refused: of 200 characters the first 160 stay. The default
      // stands in only for null.
      const prompt = textOrNull(what)?.slice(0, PROMPT_MAX) ?? 'send a funding request';
      return CALL_ID.test(text(call)) ? send(primary, call, payerOf(to), prompt) : refusal(NOT_A_REQUEST);
    }),
  cashcallCancel: (_sender: Sender, id: number, call: string, reason: string): ReturnType<typeof cancel> =>
    asMember(id, NOT_MEMBER, async (primary) =>
      CALL_ID.test(text(call)) ? cancel(primary, call, textOrNull(reason) ?? '') : refusal(NOT_A_REQUEST),
    ),

  // A non-member gets an empty list here, not a refusal.
  cashAtm: async (_sender: Sender, id: number) => (await asMember(id, null, atmLines)) ?? [],
  async cashAtmPick(sender: Sender) {
    const path = await choosePaper(sender, 'The receipt for this line', RECEIPTS);
    if (path === null) return null;
    // The result is dropped, but the wait matters: if the read rejects, the pick fails before any
    // path is returned.
    await readPaper(path);
    return { path, name: basename(path) };
  },
  cashAtmRecord: (_sender: Sender, id: number, target: string, shares: AtmPart[]) =>
    asMember(id, NOT_MEMBER, async (primary) => {
      // Membership alone isn't enough to record. Where `accessOf` gives nothing, the optional
      // chain yields undefined, and that refuses too.
      if (!accessOf(primary)?.abilities.includes('budget.edit'))
        return refusal('Recording cash on budget lines needs Edit the budget.', 2095);
      // The declared types don't hold at run time, and `shares.map` would throw on anything
      // without that method. An empty array passes.
      if (typeof target !== 'string' || !Array.isArray(shares)) return refusal('Not an ATM withdrawal');
      return atmRecord(primary, target, shares.map(partOf));
    }),
} satisfies Operations;
