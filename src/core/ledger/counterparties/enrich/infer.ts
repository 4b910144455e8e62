/** Asks the model who one counterparty is. */
import { runMessageRich } from '#core/ai/messages';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { SECOND_MS } from '#shared/days';
import { collapseSpaces } from '#shared/text';
import { parseJson, recordOrNull } from '#shared/values';
import type { CounterpartyRow, MadeProfile } from '../records';
import { buildDossier } from './dossier';
import { profileOf } from './profile';
import { fmtDossier, instruction } from './prompt';

const MAX_INFLIGHT = 3;
const WEB_SEARCH_MAX_USES = 3;
const MAX_TOKENS = 1200;
const TIMEOUT_MS = 90 * SECOND_MS;

const WEB_SEARCH = { type: 'web_search_20250305', name: 'web_search', max_uses: WEB_SEARCH_MAX_USES };

const limiter = perRun(() => ({ inflight: 0, waiters: [] as (() => void)[] }));

/** A slot passes straight to the first in the queue, so that nobody who comes later can take it in between. */
export async function withSlot<Result>(priority: boolean, call: () => Promise<Result>): Promise<Result> {
  if (priority) return call();
  const slots = limiter();
  if (slots.inflight < MAX_INFLIGHT) slots.inflight += 1;
  else await new Promise<void>((wake) => slots.waiters.push(wake));
  try {
    return await call();
  } finally {
    const wakeNext = slots.waiters.shift();
    if (wakeNext) wakeNext();
    else slots.inflight -= 1;
  }
}

export function nameInLog(row: CounterpartyRow): string {
  return row.name ?? row.tolvik_uid;
}

/** Null when the reply holds no readable answer. `priority` is for a person who waits: it skips the queue. */
export async function inferProfile(row: CounterpartyRow, priority: boolean): Promise<MadeProfile | null> {
  const dossier = await buildDossier(row);
  const { text, urls, model } = await withSlot(priority, () =>
    runMessageRich({
      system: instruction(),
      userText: fmtDossier(dossier),
      task: dossier.strong ? 'profile' : 'quick',
      tools: dossier.strong ? [WEB_SEARCH] : [],
      maxTokens: MAX_TOKENS,
      timeoutMs: TIMEOUT_MS,
    }),
  );
  const json = /\{.*\}/s.exec(text)?.[0];
  if (!json)
    log.warn(`[counterparties] intel ${nameInLog(row)}: no JSON in reply: ${collapseSpaces(text.slice(0, 160))}`);
  const answer = recordOrNull(parseJson(json));
  return answer && profileOf({ answer, cited: urls.map(({ url }) => url), model }, dossier);
}
