import { errorText } from '#shared/errors';

export const STORAGE_FULL_STATUS = 507;
export const STORAGE_FULL_CODE = 2107;

/** The service answered a vault request with something other than success. */
export class VaultError extends Error {
  override readonly name = 'VaultError';
  readonly status: number;
  readonly code: number | null;

  constructor(message: string, status: number, code: number | null = null) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** What the vault gave is not the blob that was asked for. */
export class DamagedBlob extends Error {
  override readonly name = 'DamagedBlob';
}

/** The line broke on this blob though no other was asked for. It may never bring it, and still bring the others. */
export class BrokenOff extends Error {
  readonly sha256: string;

  constructor(sha256: string, cause: unknown) {
    super(errorText(cause), { cause });
    if (cause instanceof Error) this.name = cause.name;
    this.sha256 = sha256;
  }
}

export function isNotFound(error: unknown): boolean {
  return error instanceof VaultError && error.status === 404;
}

export function isStorageFull(error: unknown): boolean {
  return error instanceof VaultError && (error.status === STORAGE_FULL_STATUS || error.code === STORAGE_FULL_CODE);
}

/** The request went out and took too long, as over a slow line. */
export function isTimeout(error: unknown): boolean {
  return error instanceof Error && error.name === 'TimeoutError';
}
