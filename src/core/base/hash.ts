/*
 * Hashes with SHA-256 and writes hashes and random bytes as hexadecimal or URL-safe base64 text.
 */
import { hash, randomBytes } from 'node:crypto';

/** A text stands for its UTF-8 bytes. */
type Bytes = string | Uint8Array;

export function sha256(data: Bytes): Buffer {
  return hash('sha256', data, 'buffer');
}

export function sha256Hex(data: Bytes): string {
  return hash('sha256', data);
}

/**
 * Takes only the form that `sha256Hex` gives: 64 lower-case digits for 32 bytes. The same hash in
 * capitals is refused.
 */
export function isSha(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/** Without padding. */
export function base64url(data: Bytes): string {
  return Buffer.from(data).toString('base64url');
}

export function fromBase64url(encoded: string): Buffer {
  return Buffer.from(encoded, 'base64url');
}

/** Two hexadecimal digits for each random byte. */
export function randomHex(byteCount: number): string {
  return randomBytes(byteCount).toString('hex');
}

/**
 * The text is longer than the count: 32 bytes give 43 characters.
 */
export function randomBase64url(byteCount: number): string {
  return base64url(randomBytes(byteCount));
}
