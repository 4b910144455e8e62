import { errorText } from '#shared/errors';

export interface Failed {
  ok: false;
  error: string;
}

export type Outcome<Done = unknown> = ({ ok: true } & Done) | Failed;

/** The pages take this word as silence. */
export const CANCELLED: Failed = { ok: false, error: 'cancelled' };

/** Answers a failure of the work as its sentence, or as `fallback` when it has none. */
export async function outcomeOf<Done>(fallback: string, work: () => Promise<Outcome<Done>>): Promise<Outcome<Done>> {
  try {
    return await work();
  } catch (error) {
    return { ok: false, error: (error instanceof Error ? error.message : errorText(error)) || fallback };
  }
}
