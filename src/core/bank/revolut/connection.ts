/** Revolut Business. The owner approves access once; a refresh token and a signed assertion then keep it alive. */
import { background } from '#core/base/background';
import { handBackBankToken } from '#core/identity/provided-keys/banks';
import { get } from '#core/store/managed-clients';
import { clearConnectorSecrets } from '#core/store/secret-files';
import { REVOLUT_REDIRECT_URI } from '#shared/addresses';
import { now } from '#shared/clock';
import { localDay, MINUTE_MS } from '#shared/days';
import { joinPresent } from '#shared/text';
import { ApiConnector } from '../api-connector';
import { WebbankError } from '../errors';
import type * as Bank from '../records';
import { hosts, RevolutApi, tokenRequest } from './api';
import { describeCertificate } from './certificate';
import { captureConsentCode } from './consent';
import { saveNewCertificate, saveTypedCredentials } from './credentials';
import { RevolutLedger } from './ledger';
import { PAY_TYPES, submitPayment, tracePayment } from './payments';
import { cancelWaitingPayment, checkWaitingPayment } from './payments/drafts';
import {
  paymentsMode,
  type RevolutSecrets,
  type RevolutSection,
  revolutSecrets,
  updateRevolutSection,
} from './secrets';

const BANK_NAME = 'Revolut Business';
/**
 * The test that leaves the consent window alone advances the clock by this same five minutes, so
 * the two change together.
 */
const CONSENT_TIMEOUT_MS = 5 * MINUTE_MS;

/** The certificate that Revolut has not accepted yet. */
function pendingCertificate(section: RevolutSection): Bank.BankCertificate | undefined {
  const { certificatePem, clientId, consentAt, redirectUri } = section;
  // A Client ID alone does not count as accepted; it takes a consent as well. Until then the
  // certificate is shown, also while the person has typed the id but not yet approved access. A
  // certificate that cannot be read gives undefined too.
  if (!certificatePem || (clientId && consentAt)) return undefined;
  const described = describeCertificate(certificatePem);
  return described ? { ...described, redirectUri: redirectUri || REVOLUT_REDIRECT_URI } : undefined;
}

/**
 * The redirect address goes both into the query and to `captureConsentCode`, which recognises the
 * end of the consent by it; the two must be the same. The window's partition uses the connection's
 * own `bank_partition` and falls back to its id.
 */
function askForConsent(mcId: number, secrets: RevolutSecrets): Promise<string> {
  const { clientId, redirectUri } = secrets.revolut;
  const query = new URLSearchParams({ client_id: clientId, redirect_uri: redirectUri, response_type: 'code' });
  return captureConsentCode({
    url: `${hosts(secrets).consent}?${query}`,
    redirectUri,
    partition: `persist:revolut-consent-${get(mcId)?.bank_partition || mcId}`,
    title: 'Authorise Tolvik Quendrill in Revolut Business',
    bankName: BANK_NAME,
    timeoutMs: CONSENT_TIMEOUT_MS,
  });
}

/**
 * Joins stored secrets, the API client and the ledger into one connector. What changes credentials
 * lives here; reading goes to the ledger and payments go to their own functions, with `mcId`
 * naming the connection in each call.
 */
export class RevolutConnector extends ApiConnector {
  readonly kind = 'revolut';
  readonly #api = new RevolutApi();
  /**
   * The ledger shares the one API client, so its requests and those of `ping` meet the same chain
   * and the same dead mark. Fields are set up in order, so `#api` has to stay above this line and
   * the next.
   */
  readonly #ledger = new RevolutLedger(this.#api);
  protected readonly chain = this.#api.chain;

  async capabilities(mcId: number): Promise<Bank.BankCapabilities> {
    return {
      kind: this.kind,
      label: BANK_NAME,
      auth: 'oauth',
      cards: true,
      cardOps: false,
      attachments: false,
      transactionDetail: true,
      holderIdentity: true,
      fundingInstructions: true,
      paymentTypes: PAY_TYPES,
      paymentAuth: paymentsMode(mcId),
      environment: revolutSecrets(mcId)?.environment ?? null,
      beta: true,
    };
  }

  /**
   * Answers from the stored secrets and the chain's dead mark, without asking the bank. A
   * revocation therefore shows only after a request has run into it.
   */
  async status(mcId: number): Promise<Bank.ConnectorStatus> {
    const { kind } = this;
    const secrets = revolutSecrets(mcId);
    if (!secrets)
      return { kind, configured: false, connected: false, environment: null, detail: null, expiresAt: null };
    const { clientId, refreshToken, refreshExpiresAt } = secrets.revolut;
    // The dead mark outweighs a refresh token that is still stored: such a connection reads as not
    // connected and in need of a new consent.
    const needsAuthorise = this.chain.isDead(mcId) !== null;
    // With only a certificate made, `clientId` is empty and `configured` is false. After a logout
    // the id is still there, so `configured` is true and `connected` false.
    return {
      kind,
      configured: clientId !== '',
      setupByTolvik: secrets.source === 'setup',
      connected: refreshToken !== null && !needsAuthorise,
      needsAuthorise,
      environment: secrets.environment,
      detail: needsAuthorise ? 'Access was revoked or expired — authorise again.' : this.#detail(mcId, secrets),
      expiresAt: refreshExpiresAt,
      publicId: clientId,
      pendingCertificate: pendingCertificate(secrets.revolut),
    };
  }

  #detail(mcId: number, { environment, revolut }: RevolutSecrets): string {
    if (revolut.refreshToken) {
      const authorised = revolut.consentAt ? `Authorised on ${localDay(revolut.consentAt)}` : 'Authorised';
      // The ledger remembers per connection why cards could not be read; that note is added here
      // while the connection itself still counts as authorised.
      const cardNote = this.#ledger.cardsBlocked.get(mcId);
      return joinPresent([authorised, environment, cardNote && `Cards: ${cardNote}`]);
    }
    return revolut.clientId
      ? 'Credentials saved — approve access in Revolut to connect.'
      : 'Certificate ready — add it in Revolut, then paste the Client ID it gives you.';
  }

  /**
   * Runs after the secrets have changed. The dead mark and the caches belong to the earlier
   * credentials: a mark left behind would keep a renewed connection blocked, and old caches would
   * answer with what was read before.
   */
  #startAfresh(mcId: number): void {
    this.chain.clearDead(mcId);
    this.#ledger.dropCaches(mcId);
  }

  async configure(mcId: number, input: Bank.ConnectorInput): Promise<Bank.ConnectorStatus> {
    // Throws on unusable input before anything is saved, so in that case the dead mark and the
    // caches stay as they were too.
    saveTypedCredentials(mcId, input);
    this.#startAfresh(mcId);
    return this.status(mcId);
  }

  override async generateCertificate(mcId: number, options: Bank.CertificateOptions): Promise<Bank.BankCertificate> {
    const certificate = saveNewCertificate(mcId, options);
    // The mark was earned by the replaced key pair and says nothing about the new one. The
    // ledger's caches are left alone here.
    this.chain.clearDead(mcId);
    return certificate;
  }

  /**
   * Consent first, then the exchange of the code for tokens, then the save. Nothing is written
   * until both have succeeded, so a denied, closed or timed-out window leaves the stored
   * credentials as they were.
   */
  async authorize(mcId: number): Promise<Bank.ConnectorStatus> {
    const secrets = revolutSecrets(mcId);
    // Also catches the empty Client ID that is stored when a certificate has been made but not yet
    // added in Revolut.
    if (!secrets?.revolut.clientId) {
      const message = 'Give Revolut’s Client ID first — it is shown once the certificate is added in Revolut.';
      throw new WebbankError(message, 400, 'CONFIG');
    }
    const code = await askForConsent(mcId, secrets);
    // The refresh token is taken out of the answer so that it can be stored only when there is
    // one. Spread in directly, an empty value would overwrite the token already held.
    const { refreshToken, ...access } = await tokenRequest(mcId, secrets, { grant_type: 'authorization_code', code });
    updateRevolutSection(mcId, { ...access, ...(refreshToken && { refreshToken }), consentAt: now() });
    // Runs in the background, so the person does not wait for the hand-back and gets the status at
    // once.
    background('[revolut] handing back the token', () => handBackBankToken(mcId));
    this.#startAfresh(mcId);
    return this.status(mcId);
  }

  /** Keeps the key and the client id, so that authorising again is one step. */
  async logout(mcId: number): Promise<void> {
    // `consentAt` stays, so the certificate is not shown as pending again after a logout; the
    // missing refresh token is what makes the status read as not connected.
    updateRevolutSection(mcId, { accessToken: null, accessExpiresAt: null, refreshToken: null });
    this.#startAfresh(mcId);
  }

  async forget(mcId: number): Promise<void> {
    // Unlike `logout` this removes key and Client ID as well, so connecting again means setting up
    // from the start.
    clearConnectorSecrets(mcId);
    this.#startAfresh(mcId);
  }

  /**
   * Tells what is stored and sends no request; `ping` is the one that asks the bank.
   */
  async isLoggedIn(mcId: number): Promise<boolean> {
    return (await this.status(mcId)).connected;
  }

  async sessionInfo(mcId: number): Promise<Bank.PortalSessionInfo> {
    return { hasToken: await this.isLoggedIn(mcId), expiresAt: null, secondsLeft: null };
  }

  /**
   * Any failure reads as false, be it a revoked access or a network that is down, so false alone
   * does not mean that a new consent is needed.
   */
  ping(mcId: number): Promise<boolean> {
    return this.#api.get(mcId, '/accounts').then(
      () => true,
      () => false,
    );
  }

  protected fetchAccounts(mcId: number) {
    return this.#ledger.fetchAccounts(mcId);
  }

  getProfile(mcId: number) {
    return this.#ledger.getProfile(mcId);
  }

  override async getHolderIdentity(mcId: number): Promise<Bank.HolderIdentity> {
    const { companyName, address, profileId } = await this.getProfile(mcId);
    return { companyName, address, customerId: profileId };
  }

  getFundingInstructions(mcId: number, accountNumber: string) {
    return this.#ledger.getFundingInstructions(mcId, accountNumber);
  }

  override getCards(mcId: number) {
    return this.#ledger.getCards(mcId);
  }

  protected override cardIndex(mcId: number) {
    return this.#ledger.cardIndex(mcId);
  }

  protected fetchTransactions(mcId: number, from: string, to: string) {
    return this.#ledger.fetchTransactions(mcId, from, to);
  }

  submitPayment(mcId: number, order: Bank.PaymentOrder) {
    // The bare name is the imported function and not this method, so there is no recursion.
    return submitPayment(this.#api, this.#ledger, mcId, order);
  }

  tracePayment(mcId: number, payment: Bank.PaymentInDoubt) {
    return tracePayment(this.#api, mcId, payment);
  }

  checkWaitingPayment(mcId: number, ref: string, hints: Bank.WaitingPaymentHints) {
    return checkWaitingPayment(this.#api, mcId, ref, hints);
  }

  cancelWaitingPayment(mcId: number, ref: string) {
    return cancelWaitingPayment(this.#api, mcId, ref);
  }
}
