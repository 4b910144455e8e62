/** The pieces that the cash screens' models are made of. Every text in them is finished. */

export interface CashAct {
  kind: 'rules' | 'requests' | 'prepare' | 'open' | 'send' | 'cancel' | 'pdf' | 'close' | 'save';
  text: string;
  /** The top-up's due day for "prepare"; otherwise a funding request's id. */
  ref?: string;
  tone?: 'wine' | 'link';
  disabled?: boolean;
  /** Why it is disabled. */
  hint?: string;
}

export interface CashChip {
  text: string;
  tone: 'line' | 'ok' | 'bad' | 'warn' | 'info' | 'rose';
}

export interface FigureCard {
  label: string;
  value: string;
  sub: string;
  /** Under the floor. */
  tone?: 'bad';
  chip?: CashChip;
  act?: CashAct;
}

export interface CashBanner {
  tone: 'warn' | 'info' | 'ok' | 'bad';
  title: string;
  body: string;
  acts: CashAct[];
}

export interface KeyValue {
  k: string;
  v: string;
  sub?: string;
}

export interface ChartModel {
  title: string;
  /** The zoom control stands in the chart's head. */
  zoomInHead: boolean;
  legend: readonly string[];
  sentence: string;
}

export interface PageHead {
  crumb: string;
  title: string;
  chips: CashChip[];
  dateLine: string;
  status: string;
  footer: string;
}

/** A row of a list, or something false where the row does not apply. */
type Maybe<Row> = Row | false | null | undefined | '';

export function present<Row extends object>(...rows: Maybe<Row>[]): Row[] {
  return rows.filter((row): row is Row => Boolean(row));
}
