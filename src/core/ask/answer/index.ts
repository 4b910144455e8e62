/** Turns what the model proposes into blocks that the app trusts. A block that does not hold is dropped. */
import { isCategory } from '#shared/categories';
import { uniqueBy } from '#shared/collections';
import { isPresent, isRecord, type JsonRecord, list, oneOf, record, records, text } from '#shared/values';
import { displayRow } from '../display';
import { type AskContext, rowsByKeys, rowsFor } from '../records';
import { type AskFilter, misread, OWN, queryFrom, resolveCategory } from '../records/filter';
import { type AskRow, newestFirst } from '../records/row';
import { FirstRows } from '../records/tally';
import { type Built, buildChart, buildTotal } from './figures';
import {
  type AnswerBlock,
  type Choice,
  keysOf,
  type ListBlock,
  type QuestionBlock,
  sentenceBlock,
  type TextBlock,
} from './record';
import { defaultChoices, plain, uncertaintyQuestion, withoutMarkdown } from './words';

const MAX_BLOCKS = 12;
const MAX_TEXT = 4000;
const MAX_LIST_ROWS = 50;
const MAX_IDS = 200;
const MAX_QUESTION = 400;
const MAX_CHOICE_LABEL = 40;
const MAX_FOLLOW_UPS = 3;
const MAX_FOLLOW_UP = 80;
const MAX_TITLE = 60;

function buildText(given: JsonRecord): Built<TextBlock> | null {
  const parts: TextBlock['parts'] = [];
  // The limit is for all parts together: after a part of 3,900 characters the next one is cut to
  // 100, and those after it come out empty and are skipped.
  let room = MAX_TEXT;
  for (const part of Array.isArray(given.parts) ? given.parts : [given.text]) {
    const words = withoutMarkdown(isRecord(part) ? part.text : part).slice(0, room);
    if (words) parts.push(record(part).bold === true ? { text: words, bold: true } : { text: words });
    room -= words.length;
  }
  // Parts that hold nothing but spaces are kept between others, where they separate words, but a
  // text made of them alone is dropped.
  return parts.some((part) => part.text.trim()) ? { block: { type: 'text', parts } } : null;
}

function idsOf(given: JsonRecord): string[] {
  return list(given.ids).slice(0, MAX_IDS).map(text);
}

function listOf(shown: readonly AskRow[], count: number, unsure: AskRow[]): Built<ListBlock> | null {
  // With 120 matches the block holds 50 keys and `more` is 70. `unsure` is not cut, so the
  // question covers guessed payments below the cut as well.
  const keys = shown.slice(0, MAX_LIST_ROWS).map(({ key }) => key);
  return count > 0 ? { block: { type: 'txns', keys, more: count - keys.length }, unsure } : null;
}

async function buildTxns(context: AskContext, given: JsonRecord, query: AskFilter | null) {
  const ids = idsOf(given);
  // Named payments win over a query. Their order is left as `rowsByKeys` gives it.
  if (ids.length > 0 || !query) {
    const rows = rowsByKeys(context, ids);
    const unsure = rows.filter((row) => row.uncertain);
    return listOf(rows, rows.length, unsure);
  }
  // Keeps the rows to show while counting all that match, so `more` is right without holding the
  // full result.
  const first = new FirstRows(MAX_LIST_ROWS);
  const unsure: AskRow[] = [];
  await rowsFor(context, query, (row) => {
    first.add(row);
    if (row.uncertain) unsure.push(row);
  });
  return listOf(first.rows(), first.count, unsure.sort(newestFirst));
}

function choicesOf(given: unknown): Choice[] {
  const choices = records(given).flatMap((choice) => {
    const action = oneOf(choice.action, ['keep', 'other']);
    const label = plain(choice.label, MAX_CHOICE_LABEL);
    return action && label ? { label, action } : [];
  });
  // One choice for each action. Two that both say 'keep' shrink to one, and `buildQuestion` then
  // falls back on the default pair.
  return uniqueBy(choices, ({ action }) => action);
}

function buildQuestion(context: AskContext, given: JsonRecord): Built<QuestionBlock> | null {
  const category = resolveCategory(given.category);
  const sentence = plain(given.text, MAX_QUESTION);
  // A question about the company's own transfers is refused, as is one without a known category or
  // a sentence.
  if (!isCategory(category) || category === OWN || !sentence) return null;
  // The person sees only the sentence, so a "yes" to it must not move a payment that lay in another category.
  const keys = rowsByKeys(context, idsOf(given)).flatMap((row) => (row.category === category ? row.key : []));
  if (keys.length === 0) return null;
  const offered = choicesOf(given.choices);
  // Two offered choices are one 'keep' and one 'other', since `choicesOf` lets no action through
  // twice. Anything less could leave the person without a way to say no.
  const choices = offered.length === 2 ? offered : defaultChoices(category);
  return { block: { type: 'question', text: sentence, category, keys, choices, chosen: null } };
}

async function buildBlock(context: AskContext, given: JsonRecord): Promise<Built<AnswerBlock> | null> {
  if (given.type === 'text') return buildText(given);
  if (given.type === 'question') return buildQuestion(context, given);
  const filter = queryFrom(given.query);
  // Dropped, not run without the part that was misread: a total for the unknown category
  // "helicopter" would otherwise show a sum for something wider under that label.
  if (misread(filter)) return null;
  // An empty filter does not mean "everything". It counts as no query: a total becomes the model's
  // own figure, a list depends on its ids, and a chart is dropped.
  const query = Object.keys(filter).length > 0 ? filter : null;
  if (given.type === 'total') return buildTotal(context, given, query);
  if (given.type === 'txns') return buildTxns(context, given, query);
  return given.type === 'chart' ? buildChart(context, given, query) : null;
}

function withOwnQuestion(built: readonly Built<AnswerBlock>[]): AnswerBlock[] {
  const blocks = built.map(({ block }) => block);
  // Payments that the model's own question already covers are not asked about a second time.
  const asked = new Set(keysOf(blocks.filter(({ type }) => type === 'question')));
  const unsure = built.flatMap((each) => each.unsure ?? []).filter(({ key }) => !asked.has(key));
  const question = uncertaintyQuestion(uniqueBy(unsure, ({ key }) => key));
  if (!question) return blocks;
  const types = blocks.map(({ type }) => type);
  // The question goes below the last list, or below the last total when there is no list. After
  // text, total and list it lands at index 3.
  return blocks.toSpliced(types.lastIndexOf(types.includes('txns') ? 'txns' : 'total') + 1, 0, question);
}

function withSentence(blocks: AnswerBlock[]): AnswerBlock[] {
  if (blocks.some(({ type }) => type === 'text')) return blocks;
  if (blocks.length > 0) return [sentenceBlock('Here is what the records show.'), ...blocks];
  return [sentenceBlock('I could not put an answer together from the records. Try asking it another way.')];
}

export async function validateAnswer(context: AskContext, input: unknown) {
  const proposed = record(input);
  const built: (Built<AnswerBlock> | null)[] = [];
  // Cut before anything is built, so a long proposal costs at most twelve queries. They run one
  // after another, which keeps the order of the model.
  for (const given of records(list(proposed.blocks).slice(0, MAX_BLOCKS))) built.push(await buildBlock(context, given));
  // A choice is later sent with the index of its question, so blocks must not be added or moved
  // after this step.
  const blocks = withSentence(withOwnQuestion(built.filter(isPresent)));
  // The empty ones are filtered out below before the cut to three, so they take no place from a
  // usable one.
  const followUps = list(proposed.follow_ups).map((followUp) => plain(followUp, MAX_FOLLOW_UP));
  // Rows are looked up from the finished blocks, so that those of the app's own question are
  // included.
  return {
    blocks,
    rows: rowsByKeys(context, keysOf(blocks)).map(displayRow),
    followUps: followUps.filter(Boolean).slice(0, MAX_FOLLOW_UPS),
    title: (typeof proposed.title === 'string' && plain(proposed.title, MAX_TITLE)) || null,
  };
}
