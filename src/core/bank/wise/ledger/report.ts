/** What Wise allowed in a read, for the status line and the log. Counts and statuses only: never a name or an amount. */
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { isFinalRefusal } from '../../errors';
import type { ActivityMapping } from '../activity';
import { ACTIVITY_MAX_PAGES, type FeedRead } from '../activity/feed';
import type { Period } from '../api';
import type { CardStanding } from '../balances/cards';

export interface StatementsReport {
  /** False when Wise refused one. */
  read: boolean;
  /**
   * Status of the last statement answered, or of the refusal. Stays null when there was no balance
   * to ask about.
   */
  http: number | null;
  /** The refusal was for want of Strong Customer Authentication. */
  sca: boolean;
  code: string | null;
  /**
   * Lines that arrived before a refusal stay counted, as the refusal is spread over the running
   * report.
   */
  lines: number;
}

/**
 * Takes over the counters of the feed and the mapping but leaves out the two lists, so no
 * transaction is kept in a report.
 */
export interface ActivitiesReport extends Omit<FeedRead, 'list'>, Omit<ActivityMapping, 'rows'> {
  lines: number;
  rows: number;
}

export interface RefreshReport extends Period {
  statements: StatementsReport;
  /** Null when the statements made the feed needless. */
  activities: ActivitiesReport | null;
  transfers: { http: number | null; ok: boolean; count: number };
}

const httpWords = (status: number | null) => `HTTP ${status ?? '?'}`;
const countList = (counts: Map<string, number>) => [...counts].map(([name, count]) => `${name} ${count}`).join(', ');

/**
 * A dash means that no statement was asked for, which is still a success; a question mark means
 * that no status came with the failure.
 */
function statementsLog({ read, http, code, lines }: StatementsReport): string {
  if (read) return `statements HTTP ${http ?? '—'} (${plural(lines, 'line')})`;
  return `statements ${httpWords(http)} (${code ?? 'refused'})`;
}

/**
 * Parts that are false are dropped by joinPresent. "0 unreadable" is written out on purpose of the
 * condition, so a clean count can be told from a missing one.
 */
function activitiesLog(feed: ActivitiesReport | null): string {
  if (!feed) return 'activities not asked';
  const parts = [
    `activities ${httpWords(feed.http)}${feed.code ? ` (${feed.code})` : ''}`,
    `${plural(feed.pages, 'page')}, ${plural(feed.lines, 'line')} → ${plural(feed.rows, 'row')}`,
    feed.unreadableCount > 0 ? `${feed.unreadableCount} unreadable (${countList(feed.unreadable)})` : '0 unreadable',
    feed.skipped.size > 0 && `left out: ${countList(feed.skipped)}`,
    feed.byType.size > 0 && `kinds: ${countList(feed.byType)}`,
    feed.truncated && `stopped at ${ACTIVITY_MAX_PAGES} pages`,
    feed.failed && 'stopped early',
  ];
  return joinPresent(parts, '; ');
}

/**
 * WiseLedger compares this text with the last one to keep repeats out of the log. Anything that
 * differs at each read, such as a time, would make every read log again.
 */
export function readLogLine(mcId: number, { from, to, statements, activities, transfers }: RefreshReport): string {
  const listed = `transfers ${httpWords(transfers.http)}${transfers.ok ? '' : ' (not read)'} (${transfers.count})`;
  return `[wise] mc=${mcId} read ${from}..${to}: ${statementsLog(statements)} · ${activitiesLog(activities)} · ${listed}`;
}

function statementsSource({ read, sca, http }: StatementsReport): string {
  return read ? 'statements read' : `statements refused (${sca ? 'SCA' : httpWords(http)})`;
}

function activitiesSource({ failed, rows, http, unreadableCount, truncated, lines }: ActivitiesReport): string {
  // A feed that failed after giving rows is still a source, so it falls through to the words below
  // and is named as stopped early.
  if (failed && rows === 0) {
    const outcome = isOneOf(http, [401, 403, 404]) ? 'refused' : 'not read';
    return `activities ${outcome} (${httpWords(http)}) — transfers only`;
  }
  const bits = [
    plural(rows, 'row'),
    unreadableCount > 0 ? `${plural(unreadableCount, 'unreadable line')} skipped` : 'every line read',
    truncated && `first ${lines} lines only`,
    failed && `stopped early (${httpWords(http)})`,
  ];
  return `card payments and deposits from activities (${joinPresent(bits, ', ')})`;
}

/** Whether a source failed that may answer another time. */
export function isCutShort({ activities, transfers }: RefreshReport): boolean {
  // Statements need no look here: a 403 is answered by the feed, and any other failure has thrown
  // before a report was made.
  const failures = [activities?.failed ? activities : [], transfers.ok ? [] : transfers].flat();
  return failures.some(({ http }) => !isFinalRefusal(http));
}

/**
 * Null when there is nothing to tell, neither a report nor cards. A reason for blocked cards takes
 * the place of their count, and a count of null leaves the cards out.
 */
export function wiseSourcesLine(report: RefreshReport | null, { blocked, count }: CardStanding): string | null {
  const cards = blocked ?? (count === null ? null : `${count} read`);
  const sources = joinPresent([
    report && statementsSource(report.statements),
    report?.activities && activitiesSource(report.activities),
    report && !report.transfers.ok && `transfers list not read (${httpWords(report.transfers.http)})`,
    cards && `cards: ${cards}`,
  ]);
  return sources ? `Wise: ${sources}` : null;
}
