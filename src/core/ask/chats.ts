/** The assistant's chats, with each answer and what it cost. They stay on this Mac. */
import { randomUUID } from 'node:crypto';
import { currentPersonUid } from '#core/identity/session-store';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { startOfMonth, utcDay } from '#shared/days';
import { isRecord, type JsonRecord, parseJson } from '#shared/values';
import type { AskAnswer } from './answer/record';

export interface ChatEntry {
  id: string;
  title: string;
  updatedAt: string;
}

/**
 * The names match the selected columns. A null answer_json comes out of toMessage as a null
 * answer.
 */
interface MessageRow {
  id: number;
  question: string;
  answer_json: string | null;
}

export interface Message {
  question: string;
  answer: AskAnswer | null;
}

const CHATS_LISTED = 30;
const MESSAGES_READ = 100;
const MAX_TITLE = 80;

/** Others who sign in on this computer may read less of the company. A chat without a person is from before sign-in. */
const IS_OWN_CHAT = '(person_uid IS NULL OR person_uid = ?)';

/**
 * The rowid settles the order of chats updated at the same instant, the later row first. If the
 * uid is bound as null, the SQL equality is not true for any row, and only chats without a person
 * are listed.
 */
export function listChats(mcId: number): ChatEntry[] {
  return sql<ChatEntry>(`
    SELECT id, title, updated_at AS updatedAt FROM ask_chats WHERE managed_client_id = ? AND ${IS_OWN_CHAT}
    ORDER BY updated_at DESC, rowid DESC LIMIT ?
  `).all(mcId, currentPersonUid(), CHATS_LISTED);
}

/**
 * Another person's chat gives the same false as a chat that does not exist.
 */
export function chatExists(mcId: number, chatId: string): boolean {
  const find = sql(`SELECT 1 FROM ask_chats WHERE managed_client_id = ? AND id = ? AND ${IS_OWN_CHAT}`);
  return find.get(mcId, chatId, currentPersonUid()) !== undefined;
}

export function newChat(mcId: number, title: string): string {
  const id = randomUUID();
  const at = nowIso();
  const insert = sql(
    'INSERT INTO ask_chats (id, managed_client_id, person_uid, title, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)',
  );
  // The fallback applies after the cut, so an empty title is stored as "A question". Both times
  // come from one reading of the clock and are equal for a new chat.
  insert.run(id, mcId, currentPersonUid(), title.slice(0, MAX_TITLE) || 'A question', at, at);
  return id;
}

/**
 * updated_at is left alone, so a new title does not move the chat up in listChats.
 */
export function setTitle(chatId: string, title: string): void {
  sql('UPDATE ask_chats SET title = ? WHERE id = ?').run(title.slice(0, MAX_TITLE), chatId);
}

/**
 * The row's id is the one source of messageId: it is left out of the JSON here, and toMessage puts
 * it back.
 */
function answerJson({ messageId: _, ...answer }: AskAnswer): string {
  return JSON.stringify(answer);
}

/** Answers the message's id. */
export function saveMessage(mcId: number, answer: AskAnswer, usage: JsonRecord, usd: number): number {
  const { chatId, question, sources } = answer;
  const at = nowIso();
  // One transaction holds both writes, so a message cannot be stored while its chat keeps the old
  // updated_at, by which listChats sorts.
  return transaction(() => {
    const { lastInsertRowid } = sql(`
      INSERT INTO ask_messages (chat_id, managed_client_id, question, attachment, answer_json, usage_json, usd, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)
    `).run(chatId, mcId, question, sources.attachment, answerJson(answer), JSON.stringify(usage), usd, at);
    sql('UPDATE ask_chats SET updated_at = ? WHERE id = ?').run(at, chatId);
    return Number(lastInsertRowid);
  });
}

function toMessage({ id, question, answer_json }: MessageRow): Message {
  const stored = parseJson(answer_json);
  // messageId comes after the spread, so the row's id wins over an id inside the stored JSON.
  // Anything stored that is not a record gives a null answer.
  return { question, answer: isRecord(stored) ? ({ ...stored, messageId: id } as AskAnswer) : null };
}

/** The latest messages, oldest first. */
export function chatMessages(mcId: number, chatId: string, limit = MESSAGES_READ): Message[] {
  // Descending order makes LIMIT keep the newest rows, and reverse then restores reading order.
  // With ids 1 to 120 and a limit of 100, the query gives 120 down to 21 and the caller gets 21 to
  // 120.
  return sql<MessageRow>(`
    SELECT id, question, answer_json FROM ask_messages WHERE managed_client_id = ? AND chat_id = ? ORDER BY id DESC LIMIT ?
  `)
    .all(mcId, chatId, limit)
    .map(toMessage)
    .reverse();
}

export function getMessage(mcId: number, messageId: number): Message | null {
  const read = sql<MessageRow>(
    'SELECT id, question, answer_json FROM ask_messages WHERE managed_client_id = ? AND id = ?',
  );
  const row = read.get(mcId, messageId);
  return row ? toMessage(row) : null;
}

/**
 * Only the answer is replaced: the usage, the cost and the time of the message stay as saveMessage
 * wrote them.
 */
export function updateAnswer(answer: AskAnswer): void {
  sql('UPDATE ask_messages SET answer_json = ? WHERE id = ?').run(answerJson(answer), answer.messageId);
}

/** Of all companies together, in this month by UTC. */
export function monthSpendUsd(): number {
  // total gives 0 where no row matches, while sum would give null. Times are compared as text, so
  // the start of the month must sort before the stamps of that month.
  const spent = sql<number>('SELECT total(usd) FROM ask_messages WHERE created_at >= ?').pluck();
  return spent.get(startOfMonth(utcDay())) ?? 0;
}
