/** A "no" that a page shows as it stands, in place of an error. */
export interface Refusal {
  ok: false;
  /** A finished sentence. */
  error: string;
  /** The network service's, where it gave one. */
  code: number | null;
  /** No answer came. */
  offline?: true;
}

export function refusal(error: string, code: number | null = null): Refusal {
  return { ok: false, error, code };
}
