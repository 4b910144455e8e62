/**
 * What the native add-on for macOS offers: Apple's passkey sheet, the payment key behind Touch ID, the keychain item
 * that the maker's editions share, and the check of a local peer's code signature. `#core/base/native-addon` loads it.
 * Keys, ids, challenges and signatures are base64url texts.
 */
import type { HostWindow } from '#host/host';

/** A caller counts an optional operation that is missing as the status "unsupported", or as no check result. */
export interface PasskeyAddon {
  available(): boolean;
  /**
   * Resolves when the person has answered the sheet. Rejects with an error whose `code` is "canceled", "not_associated",
   * "excluded", "not_interactive", "unsupported", "invalid_response" or "bad_input".
   */
  assert(request: AssertionRequest, window: WindowHandle): Promise<Assertion>;
  /** As `assert`. */
  register(request: RegistrationRequest, window: WindowHandle): Promise<Registration>;
  diagnose?(rpId: string): Diagnosis;
  /** Closes every open sheet. */
  cancelAll?(): void;
  /** Why the add-on cannot work here, if it cannot. */
  loadProblem?(): string | null | undefined;

  biometry?(): { touchId: boolean; enrolled: boolean };
  paymentKeyPublic?(key: { tag: string }): PaymentKeyAnswer;
  paymentKeyCreate?(key: { tag: string }): PaymentKeyAnswer;
  paymentKeyDelete?(key: { tag: string }): Pick<PaymentKeyAnswer, 'status' | 'osstatus'>;
  /** Resolves after Touch ID; rejects with the `code` "canceled", "locked_out" or "none" (the key is gone). */
  paymentKeySign?(request: { tag: string; message: string; reason: string }): Promise<{ sig: string }>;

  /** The status is "ok" with `data`, "none", or a word for what went wrong. */
  sharedItemRead?(): { status: string; data?: string };
  sharedItemWrite?(item: string): { status: string };
  sharedItemDelete?(): { status: string };

  /** Whether the process at the other end of the socket meets the code-signing requirement. */
  peerCheck?(descriptor: number, requirement: string): { ok: boolean; osstatus: number; teamId: string | null };
}

/** The window that a sheet is shown over, if there is one. */
export type WindowHandle = HostWindow['id'] | null;

export interface AssertionRequest {
  rpId: string;
  challenge: string;
  /** Left out when empty. */
  allowCredentials?: string[];
}

export interface Assertion {
  credentialId: string;
  clientDataJSON: string;
  authenticatorData: string;
  signature: string;
  userHandle?: string;
}

export interface RegistrationRequest {
  rpId: string;
  challenge: string;
  user: { id: string; name: string; displayName: string };
  /** Left out when empty. */
  excludeCredentials?: string[];
}

export interface Registration {
  credentialId: string;
  clientDataJSON: string;
  attestationObject: string;
}

export interface Diagnosis {
  macos: string;
  /** False when this macOS has no passkey interface. */
  api: boolean;
  /** Whether the app may use passkeys for the relying party. */
  entitled: boolean;
  domains: string[];
  appId?: string;
  teamId?: string;
}

export interface PaymentKeyAnswer {
  /** "ok", "unsupported", "unentitled", "no_biometry", or another word with the system's number in `osstatus`. */
  status: string;
  /** The uncompressed P-256 point. */
  pubkey?: string;
  /** "secure-enclave-p256" for a key in the Secure Enclave. */
  kind?: string;
  osstatus: number;
}
