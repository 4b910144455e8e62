/** Asks the model about merchants, through the gate that lets each be asked about once in a company. */

import { isUnasked, type WaitReason } from '#core/ai/errors';
import { runMessage } from '#core/ai/messages';
import { servedModel } from '#core/ai/models';
import { hasResult, storedOf } from '#core/ai/results';
import { merchantSubject } from '#core/ai/results/jobs';
import { type Origin, onceBatch } from '#core/ai/results/once';
import { log } from '#core/base/log';
import { withCompany } from '#core/identity/company-context';
import { companyNameOf } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { type Category, isCategory } from '#shared/categories';
import { chunk, unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { ownersOf, sisterTest } from './owners';
import { instructions, type MerchantItem, question, readAnswer } from './prompt';

export interface PassOptions {
  origin?: Origin;
  /** Asks again about merchants that already have a result. */
  force?: boolean;
}

interface Classification {
  /** What the model answered just now, by merchant key. */
  answered: Map<string, Category>;
  /** What it had answered before, here or on another device. */
  known: Map<string, Category>;
  waiting: WaitReason | null;
}

export const BATCH = 40;
const TASK = 'cat.merchant';
const MAX_ANSWER_TOKENS = 1500;
const REQUEST_TIMEOUT_MS = 45 * SECOND_MS;

/**
 * A batch that fails is skipped: the gate counts the failure for its merchants, and a later pass asks once more. Null
 * stands for a merchant about which no model could be asked, which is no failure. The batches after it are left alone, too.
 */
async function classifyViaClaude(items: MerchantItem[], system: string): Promise<Map<string, Category | null>> {
  const categories = new Map<string, Category | null>();
  const batches = chunk(items, BATCH);
  for (const [index, batch] of batches.entries()) {
    try {
      const answer = await runMessage({
        task: 'reader',
        system,
        userText: question(batch),
        maxTokens: MAX_ANSWER_TOKENS,
        timeoutMs: REQUEST_TIMEOUT_MS,
      });
      for (const [key, category] of readAnswer(answer, batch)) categories.set(key, category);
    } catch (error) {
      log.warn(`[categorize] a batch of merchants was skipped — ${errorText(error, 160)}`);
      if (!isUnasked(error)) continue;
      for (const { key } of batches.slice(index).flat()) categories.set(key, null);
      break;
    }
  }
  return categories;
}

/** Whether the gate would skip the merchant: it has a result, or has failed for good. */
export function isSettled(mcId: number, key: string): boolean {
  return hasResult(mcId, TASK, merchantSubject(key));
}

/** Whether a model was ever asked about the merchant, be it in vain. */
export function wasAsked(mcId: number, key: string): boolean {
  return storedOf(mcId, TASK, merchantSubject(key)).row !== null || isSettled(mcId, key);
}

export async function classifyMerchants(
  mcId: number,
  items: MerchantItem[],
  { origin = 'auto', force = false }: PassOptions,
): Promise<Classification> {
  // A new company has no legal name here before somebody looks at its card, and its first bank is mostly read before that.
  const owner = managed.get(mcId)?.legal_name?.trim() || companyNameOf(mcId);
  const sisters = unique(items.map(({ label }) => label).filter(sisterTest(mcId)));
  const system = instructions(owner, ownersOf(mcId), sisters);
  const outcome = await onceBatch(
    { mcId, task: TASK, origin, force },
    items.map(({ key }) => ({ subject: merchantSubject(key), fp: key })),
    async (subjects) => {
      const wanted = items.filter(({ key }) => subjects.includes(merchantSubject(key)));
      const categories = await withCompany(mcId, () => classifyViaClaude(wanted, system));
      return new Map(
        Array.from(categories, ([key, out]) => [merchantSubject(key), out && { out, model: servedModel('reader') }]),
      );
    },
  );
  const result: Classification = { answered: new Map(), known: new Map(), waiting: outcome.why ?? null };
  for (const { key } of items) {
    const subject = merchantSubject(key);
    const fresh = outcome.ran.get(subject);
    const earlier = outcome.skipped.includes(subject) ? storedOf(mcId, TASK, subject).out : null;
    if (fresh) result.answered.set(key, fresh);
    else if (isCategory(earlier)) result.known.set(key, earlier);
  }
  return result;
}
