/** The approvals inbox. The network service leaves out whatever does not apply to an item. */

export type InboxKind = 'order' | 'bill' | 'move';

type Sparse<Fields> = { [Key in keyof Fields]?: Fields[Key] | null };

export type InboxItem = Sparse<{
  kind: string;
  can_decide: boolean;
  order: string | number;
  bill: string | number;
  move: string | number;
  amount_minor: number;
  currency: string;
  at: string;
  budget: Sparse<{ level: string; label: string; note: string }>;
  rule: string;
  needs: string;
  waiting_for: string;
  waiting_for_name: string;
  asked: Sparse<{ role: string; at: string; by: string }>;
  asked_words: string;
  asked_by_me: boolean;
  asked_by_label: string;

  number: string;
  supplier: string;
  for: string;
  dept: string;
  lines: number;
  /** The fingerprint of the order as this device has it. */
  seen: string;

  payee: string;
  invoice_number: string;
  due: string;

  reason: string;
  /** The ids of the lines. */
  from: string;
  to: string;
  from_name: string;
  to_name: string;
  fiscal_year: number;

  /** Marks a budget that was proposed to the owner. */
  banner: boolean;
  total_minor: number;
  by_label: string;
}>;

export type BillFacts = Sparse<{
  issue_date: string;
  channel: string;
  received_at: string;
  order: string;
  payer: null;
  /** What speaks against it, each a sentence. */
  cautions: readonly string[];
  /** Why nobody can approve it yet. */
  blocked: string;
  /** Of all that an approval stands for, the payee's account included. */
  fingerprint: string;
}>;

export interface InboxRules {
  /** The largest order that the captain approves, and the manager. */
  captain_minor: number;
  manager_minor?: number;
  move_captain_minor: number;
  cover: readonly { name?: string | null; from: string; to: string }[];
}

export interface InboxAnswer {
  items: readonly InboxItem[];
  waiting_for_others: readonly InboxItem[];
  count: { decide: number; waiting_for_others: number };
  words?: string;
}

export interface InboxCompany {
  mcId: number;
  uid?: string;
  name: string;
  role: string | null;
  personName: string | null;
  abilities: readonly string[];
  dept: string | null;
  lead: boolean;
  tz: string;
  /** An answer is there, be it a kept one. */
  ok: boolean;
  /** Why the last read failed. */
  error?: string | null;
  answer: InboxAnswer | null;
  rules: InboxRules | null;
  bills: Readonly<Partial<Record<string, BillFacts>>>;
  readAt: string | null;
}

/** Something that was decided. */
export interface DoneItem {
  mcId: number;
  kind: InboxKind;
  id: string;
  title: string;
  sub: string;
  amount_minor: number;
  currency: string;
  state: string;
  tone: 'ok' | 'grey';
  at: string;
  /** The person asked, and someone else decided. */
  mine_asked: boolean;
  by_label?: string | null;
  from_name?: string | null;
  to_name?: string | null;
  verb?: 'applied' | 'declined';
  asked_by_label?: string | null;
  /** Of the budget that holds the move, as far as this Mac has it. */
  fiscal_year?: number;
}
