/** Runs the model's tool calls. A tool that fails is the model's to deal with, and does not end the question. */
import { mayRead } from '#core/identity/access';
import type { Ability } from '#shared/abilities';
import { errorText } from '#shared/errors';
import { isKeyOf, type JsonRecord, record, text } from '#shared/values';
import type { AskContext } from '../records';
import { aggregate, getDocuments, getTransactions, searchTransactions } from './ledger';
import { budgetReport, payrollSummary, vatSummary } from './summaries';

interface Tool {
  /**
   * May throw or reject: `resultOf` turns either into an error result.
   */
  run(context: AskContext, input: JsonRecord): object | Promise<object>;
  /** What the person sees while it runs. */
  step(input: JsonRecord, lines: number): string;
  /** One of these is needed beside reading transactions: the model must not pass on what a screen would withhold. */
  needs?: { anyOf: Ability[]; toRead: string };
}

/**
 * Serves as the step for a name without a runner, such as `answer`.
 */
export const WRITING = 'Writing the answer…';
const MAX_RESULT_CHARS = 60_000;
const TOO_LARGE =
  'The result is too large — narrow the filters (a shorter period, a category, a counterparty) or lower the limit.';
const READS_DOCUMENTS: Tool['needs'] = { anyOf: ['docs.read'], toRead: 'its documents' };

/**
 * `lines` shows up just when the search names neither a category nor a counterparty. When it names
 * both, the category is shown.
 */
function searchStep({ category, counterparty }: JsonRecord, lines: number): string {
  if (category) return `Looking through ${text(category)}…`;
  return counterparty ? `Looking for ${text(counterparty).slice(0, 40)}…` : `Looking through ${lines} lines…`;
}

/**
 * The keys are the names by which the model calls the tools. `satisfies` checks each entry against
 * `Tool` yet keeps the exact keys in the type, which a plain `Record<string, Tool>` annotation
 * would lose.
 */
const RUNNERS = {
  search_transactions: { run: searchTransactions, step: searchStep },
  aggregate: { run: aggregate, step: (input) => `Adding up by ${[input.group_by].flat().map(text).join(' and ')}…` },
  get_transactions: { run: getTransactions, step: () => 'Opening the payments…' },
  get_documents: { run: getDocuments, step: () => 'Reading their documents…', needs: READS_DOCUMENTS },
  budget_report: {
    run: budgetReport,
    step: () => 'Reading the budget…',
    needs: { anyOf: ['budget.read', 'budget.edit'], toRead: 'its budget' },
  },
  vat_summary: { run: vatSummary, step: () => 'Reading the VAT…', needs: READS_DOCUMENTS },
  payroll_summary: {
    run: payrollSummary,
    step: () => 'Reading payroll…',
    needs: { anyOf: ['payroll.read'], toRead: 'its payroll' },
  },
} satisfies Record<string, Tool>;

function toolNamed(name: string): Tool | null {
  return isKeyOf(name, RUNNERS) ? RUNNERS[name] : null;
}

export function roleRefusal(toRead: string): string {
  return `Your role in this company does not include reading ${toRead} — ask a manager.`;
}

export function stepFor(name: string, input: unknown, lines: number): string {
  return toolNamed(name)?.step(record(input), lines) ?? WRITING;
}

/**
 * A result over the limit is replaced whole by an error, since JSON cut off in the middle could
 * not be parsed.
 */
function capJson(result: object): string {
  const json = JSON.stringify(result);
  return json.length <= MAX_RESULT_CHARS ? json : JSON.stringify({ error: TOO_LARGE });
}

async function resultOf(context: AskContext, name: string, input: JsonRecord): Promise<object> {
  const tool = toolNamed(name);
  if (!tool) return { error: `Unknown tool: ${name}` };
  const { needs } = tool;
  // One of the abilities is enough: `budget.edit` without `budget.read` still opens the budget.
  // The check comes before the run, so a refused tool reads nothing.
  if (needs && !needs.anyOf.some((ability) => mayRead(context.mcId, ability))) {
    return { error: roleRefusal(needs.toRead) };
  }
  try {
    // The `await` matters: without it, a promise that rejects later would already have left the
    // `try`, and the catch would miss it.
    return await tool.run(context, input);
  } catch (error) {
    return { error: errorText(error, 200) };
  }
}

export async function runTool(context: AskContext, name: string, input: unknown) {
  const result = await resultOf(context, name, record(input));
  // `isError` goes by the presence of an `error` key, whatever its value, so a tool that succeeds
  // must not return a key of that name.
  return { content: capJson(result), isError: 'error' in result };
}
