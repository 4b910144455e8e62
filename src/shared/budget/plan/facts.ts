/** What only the network service knows of a year: what it suggests, and how the plan came to be approved. */

export type Suggestion = {
  suggested_minor?: number;
  /** "driver", "market", "last_year", "contract" and so on. */
  from?: string;
  band?: { low_minor: number; high_minor: number } | null;
  /** What the line came to in the year before. */
  outturn?: { fiscal_year: number; minor: number } | null;
};

export type Proposal = {
  n: number;
  at: string;
  by: string | null;
  by_label: string | null;
  note: string | null;
  total_minor: number;
  lines_sha: string | null;
  /** The request that it answered. */
  after_changes_asked: {
    at: string;
    by_label: string | null;
    note: string | null;
    target_total_minor: number | null;
  } | null;
  lines: { line: string; head: string | null; bucket: string; annual_minor: number }[] | null;
  planned_minor: number | null;
  operational_minor: number | null;
};

export type ApprovalStamp = {
  at: string;
  by: string;
  version?: number;
  by_label?: string;
  /** Later than `at` for a decision that was made offline. */
  received_at: string | null;
  device_app: { app: string | null; class: string } | null;
  /** "face_id", "touch_id" or "passkey". */
  proof: { kind: string } | null;
};
