/** The keys that the maker may have set up for the company are still being fetched, so none are made here yet. */
export class KeysComingError extends Error {
  override readonly name = 'KeysComingError';

  constructor() {
    super('Tolvik is still checking for keys it has set up for this bank.');
  }
}

export function isKeysComing(error: unknown): error is KeysComingError {
  return error instanceof KeysComingError;
}
