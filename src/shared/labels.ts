/**
 * The fixed labels at the head of everything that is signed, hashed or derived. They keep a
 * signature made for one purpose from serving another. The network service and the maker's other
 * apps use the same values: changing one invalidates what was signed or stored under it.
 *
 * A label holds its version only where the message has no version field of its own.
 */
export const LABELS = {
  /** Signed requests, by the person's device key (v2) or by the company passphrase (v1). */
  signedRequest: 'tolvik-annot',
  deviceProof: 'tolvik-device',
  logEntry: 'tolvik-entry',
  recordId: 'tolvik-record|v1',
  passphraseSalt: 'tolvik-enc-salt|v1',
  signingSeed: 'tolvik-enc-sign|v1',
  ownerViewLocator: 'tolvik-enc-locator|v1',
  /** The first part of a pass for the AI's federated sign-in. */
  aiPass: 'aip1',
  /** The first part of a pass for the fixed-address relay. */
  relayPass: 'rlp1',
  sealedBox: 'tolvik-seal|v1',
  paymentAct: 'tolvik-act',
  /** Stands directly before the certificate's text. */
  statementDelegation: 'tolvik-statement-delegation|v1|',
  deviceJoin: 'tolvik-join',
  keyringSalt: 'tolvik-keyring-salt|v1',
  keyringLocator: 'tolvik-keyring-locator|v1',
  documentCapability: 'tolvik-doc-capability',
  companyDocument: 'tolvik-company-doc',
  reconcilePull: 'tolvik-pull',
  paymentFingerprintV1: 'tolvik-payment-fp1',
  paymentFingerprintV2: 'tolvik-payment-fp2',
  payDirectoryLocator: 'tolvik-paydir-locator|v1',
  payDirectorySalt: 'tolvik-paydir-salt|v1',
  payDirectoryMessage: 'tolvik-paydir|v2',
  documentLocator: 'tolvik-doc-locator|v1',
  uploadIndexLocator: 'tolvik-upload-index|v1',
  uploadDocumentLocator: 'tolvik-upload-doc|v1',
  writeProof: 'tolvik-enc-write|v1',
  invoiceAct: 'tolvik-invoice-act|v1',
  updateFeed: 'tolvik-update|v1',
} as const;
