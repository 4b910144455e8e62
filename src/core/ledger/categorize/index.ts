/**
 * Gives stored transactions their categories: by their own fields, then by what is known of the merchant, and last by
 * asking the model. A person's choice wins over all of these.
 */
import { isConfigured } from '#core/ai/credentials';
import type { WaitReason } from '#core/ai/errors';
import { attempt, background, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { inTurns, type Steps } from '#core/base/steps';
import { queueCategoryChoice } from '#core/sharing/outbox/hooks';
import { transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { appMeta } from '#core/store/settings';
import { TAXONOMY_VERSION } from '#shared/categories';
import { uniqueBy } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { scheduleAllocation } from '../allocations';
import { categoryOf, clearCategory, setCategory } from '../transactions';
import { classifyMerchants, isSettled, type PassOptions, wasAsked } from './classify';
import { CHARTER_BACK, chartererOf, type DecidedRow, type OpenRow, ROWS_PER_READ, sortUncategorized } from './decide';
import { fileGratuities } from './gratuities';
import { assertCategory, getCached, knownMerchants, learnMerchant } from './merchants';
import { broadcast } from './notice';
import { fileOwnersFunding } from './owners';
import { largestFirst, type MerchantItem } from './prompt';
import { fitsDirection, plainKey } from './rules';
import { clearWrongDirections, sweepCardFx, sweepStations, sweepStructural } from './sweeps';
import { fileTied } from './tied';

export interface PassResult {
  /** How many rows were given a category. */
  classified: number;
  waiting?: WaitReason;
}

const MAX_NEW_PER_RUN = 250;
const ASK_LATER_MS = 10 * MINUTE_MS;

const state = perRun(() => ({
  running: new Set<number>(),
  askedAgain: new Set<number>(),
  /** Those with merchants about whom no model could be asked. */
  unfinished: new Set<number>(),
}));

function merchantsOf(open: OpenRow[]): MerchantItem[] {
  const merchants = open.map(({ merchant }) => merchant).sort(largestFirst);
  return uniqueBy(merchants, ({ key }) => key);
}

/** A settled merchant costs no request and so takes no place. Otherwise old failures would keep new merchants out for good. */
function merchantsOfThisPass(mcId: number, open: OpenRow[], force: boolean): MerchantItem[] {
  const chosen: MerchantItem[] = [];
  let places = MAX_NEW_PER_RUN;
  for (const merchant of merchantsOf(open)) {
    if (places === 0) break;
    chosen.push(merchant);
    if (force || !isSettled(mcId, merchant.key)) places -= 1;
  }
  return chosen;
}

/** Leaves alone a row that got a category in the meantime, as from a person while the model was thinking. */
function writeCategories(mcId: number, rows: DecidedRow[]): number {
  const written = transaction(() => {
    const stillOpen = rows.filter(({ key }) => categoryOf(mcId, key)?.category === null);
    for (const { key, category, source } of stillOpen) setCategory(mcId, key, category, source);
    return stillOpen.length;
  });
  if (written > 0) broadcast(mcId);
  return written;
}

/** Old rows that nobody can decide, as without the model, must not keep the rules from the newer ones after them. */
function* decideByRules(mcId: number): Steps<{ classified: number; open: OpenRow[] }> {
  const open: OpenRow[] = [];
  let classified = 0;
  for (;;) {
    const { decided, open: stillOpen } = sortUncategorized(mcId, open.length);
    classified += writeCategories(mcId, decided);
    open.push(...stillOpen);
    if (decided.length + stillOpen.length < ROWS_PER_READ) return { classified, open };
    yield;
  }
}

async function categorizeByModel(mcId: number, open: OpenRow[], options: PassOptions): Promise<PassResult> {
  const asked = merchantsOfThisPass(mcId, open, options.force ?? false);
  const { answered, known, waiting } = await classifyMerchants(mcId, asked, options);
  transaction(() => {
    for (const [key, category] of answered) learnMerchant(mcId, key, category);
    for (const [key, category] of known) {
      if (!getCached(mcId, key)) learnMerchant(mcId, key, category);
    }
  });
  const merchants = knownMerchants(mcId);
  const isCharterer = chartererOf(mcId, merchants);
  const decided = open.flatMap(({ key, merchant, goesBack }): DecidedRow[] => {
    if (goesBack && isCharterer(merchant.label || plainKey(merchant.key))) return [{ key, ...CHARTER_BACK }];
    const category = merchants.get(merchant.key)?.category;
    // An earlier release may have shared one for the other direction meanwhile.
    return category && fitsDirection(category, merchant.direction) ? [{ key, category, source: 'ai' }] : [];
  });
  const classified = writeCategories(mcId, decided);
  if (waiting) return { classified, waiting };
  // A bank's first reading brings more merchants than are asked about at once. Without any answer, a later pass asks.
  const isAsked = new Set(asked.map(({ key }) => key));
  const left = answered.size > 0 ? open.filter(({ merchant }) => !isAsked.has(merchant.key)) : [];
  if (left.length === 0) return { classified };
  const rest = await categorizeByModel(mcId, left, options);
  return { ...rest, classified: classified + rest.classified };
}

/** The model may be busy, or the Mac have slept, and the bank may not be read again for days. */
function askLater(mcId: number, asked: Set<string>): void {
  const { unfinished } = state();
  if (unfinished.has(mcId)) return;
  unfinished.add(mcId);
  backgroundAfter(ASK_LATER_MS, `[categorize] pass mc=${mcId}`, async () => {
    unfinished.delete(mcId);
    if (managed.get(mcId)) await categorizeStored(mcId, {}, asked);
  });
}

/** `asked` holds the merchants of its earlier rounds: one that has just failed would fail once more, and then for good. */
async function runRound(mcId: number, options: PassOptions, asked: Set<string>): Promise<PassResult> {
  const taxonomy = appMeta('category_taxonomy_version');
  if (!taxonomy.get()) taxonomy.set(TAXONOMY_VERSION);
  await inTurns(sweepStructural(mcId));
  sweepCardFx(mcId);
  clearWrongDirections(mcId);
  sweepStations(mcId);
  const tied = fileTied(mcId);

  const { classified: byRules, open: undecided } = await inTurns(decideByRules(mcId));
  const classified = tied + byRules;
  const open = undecided.filter(({ merchant }) => !asked.has(merchant.key));
  if (open.length === 0 || !isConfigured(mcId)) return { classified };
  const byModel = await categorizeByModel(mcId, open, options);
  const merchants = merchantsOf(open);
  for (const { key } of merchants) if (wasAsked(mcId, key)) asked.add(key);
  const isUnfinished = merchants.some(({ key }) => !asked.has(key));
  if (isUnfinished && byModel.waiting !== 'off-lease') askLater(mcId, asked);
  return { ...byModel, classified: classified + byModel.classified };
}

/**
 * One pass at a time for each managed client. A call meanwhile answers at once, and the pass then goes round again: it may have
 * waited for the model while the bank brought new rows.
 */
export async function categorizeStored(
  mcId: number,
  options: PassOptions = {},
  asked = new Set<string>(),
): Promise<PassResult> {
  const { running, askedAgain } = state();
  if (running.has(mcId)) {
    askedAgain.add(mcId);
    return { classified: 0 };
  }
  running.add(mcId);
  try {
    let result: PassResult = { classified: 0 };
    do {
      const round = await runRound(mcId, options, asked);
      const refiled = fileOwnersFunding(mcId) + (await fileGratuities(mcId));
      result = { ...round, classified: result.classified + round.classified + refiled };
    } while (askedAgain.delete(mcId));
    return result;
  } finally {
    running.delete(mcId);
    askedAgain.delete(mcId);
  }
}

/** Every managed client in turn. One that fails does not stop the next. */
export async function categorizeAtLaunch(): Promise<void> {
  for (const { id } of managed.list()) await attempt(`[categorize] pass mc=${id}`, () => categorizeStored(id));
}

/** How many merchants still wait for the model. */
export function pendingMerchantCount(mcId: number): number {
  return merchantsOf(sortUncategorized(mcId).open).length;
}

function withdrawCategory(mcId: number, transferId: string): void {
  transaction(() => {
    const wasChosen = categoryOf(mcId, transferId)?.source === 'manual';
    clearCategory(mcId, transferId);
    if (wasChosen) queueCategoryChoice(mcId, transferId, null);
  });
  broadcast(mcId);
  scheduleAllocation(mcId, [transferId]);
  background(`[categorize] pass mc=${mcId}`, () => categorizeStored(mcId, { origin: 'user' }));
}

/** A person's choice for one transaction. Null hands the row back to the automatic pass. */
export async function setManualCategory(
  mcId: number,
  transferId: string,
  category: string | null,
): Promise<string | null> {
  if (category === null) {
    withdrawCategory(mcId, transferId);
    return null;
  }
  assertCategory(category);
  transaction(() => {
    setCategory(mcId, transferId, category, 'manual');
    queueCategoryChoice(mcId, transferId, category);
  });
  broadcast(mcId);
  return category;
}
