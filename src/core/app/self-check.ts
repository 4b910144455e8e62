/** Proves, without starting the app, that the database library and the passkey add-on load in this build. */
import Database from 'better-sqlite3';
import { host } from '#core/base/host';
import { nativeLoadProblem, nativePasskeys } from '#core/base/native-addon';
import type { PasskeyAddon } from '#core/base/passkey-addon';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';

const FLAG = '--tolvik-self-check';

interface SqliteFacts {
  sqlite: string | null;
  sqliteProblem: string | null;
}

interface AddonFacts {
  available: boolean;
  entitled: boolean;
  appId: string;
  teamId: string;
}

export interface SelfCheck extends SqliteFacts, AddonFacts {
  ok: boolean;
  passkey: 'loaded' | 'missing';
  passkeyProblem: string | null;
}

type OpenDatabase = (path: string) => Database.Database;

export function selfCheckRequested(): boolean {
  return process.argv.includes(FLAG);
}

/** Never throws: each failure becomes a problem in the result. Only macOS needs the add-on. */
export function runSelfCheck(open: OpenDatabase = (path) => new Database(path)): SelfCheck {
  const database = sqliteFacts(open);
  const onMac = host().app.platform === 'darwin';
  const addon = onMac ? nativePasskeys() : null;
  return {
    ok: database.sqlite !== null && (addon !== null || !onMac),
    ...database,
    passkey: addon ? 'loaded' : 'missing',
    passkeyProblem: onMac ? nativeLoadProblem() : 'not macOS',
    ...addonFacts(addon),
  };
}

export function selfCheckLine(check: SelfCheck): string {
  const fields = [
    'tolvik-self-check',
    `sqlite=${check.sqlite ?? 'failed'}`,
    `passkey=${check.passkey}`,
    `available=${check.available}`,
    `entitled=${check.entitled}`,
    `appId=${check.appId || '-'}`,
    `teamId=${check.teamId || '-'}`,
    check.sqliteProblem && `sqliteProblem=${quoted(check.sqliteProblem)}`,
    check.passkeyProblem && `passkeyProblem=${quoted(check.passkeyProblem)}`,
  ];
  return joinPresent(fields, ' ');
}

/** A loader's message can run over several lines, and the result must stay one. */
function quoted(problem: string): string {
  return `"${problem.replaceAll('"', "'").replace(/[\r\n]+/g, ' ')}"`;
}

function sqliteFacts(open: OpenDatabase): SqliteFacts {
  try {
    const database = open(':memory:');
    const version = text(database.prepare('SELECT sqlite_version()').pluck().get());
    database.close();
    return version ? { sqlite: version, sqliteProblem: null } : { sqlite: null, sqliteProblem: 'no version answered' };
  } catch (error) {
    return { sqlite: null, sqliteProblem: errorText(error, 200) };
  }
}

function addonFacts(addon: PasskeyAddon | null): AddonFacts {
  const facts = { available: false, entitled: false, appId: '', teamId: '' };
  try {
    facts.available = addon?.available() === true;
    const diagnosis = addon?.diagnose?.(NETWORK_DOMAIN);
    facts.entitled = diagnosis?.entitled === true;
    facts.appId = text(diagnosis?.appId);
    facts.teamId = text(diagnosis?.teamId);
  } catch {
    // What was learnt before the failure stands; the rest shows as false or empty.
  }
  return facts;
}
