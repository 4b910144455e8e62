import type { ReportLine } from '#shared/budget/report/records';
import { how } from '#shared/budget/words/how';

/** How a line is budgeted, in words. */
export function lineHow(line: Partial<Pick<ReportLine, 'how' | 'how_facts'>>, ccy: string): string {
  return line.how_facts ? how(line.how_facts, ccy) : (line.how ?? '');
}
