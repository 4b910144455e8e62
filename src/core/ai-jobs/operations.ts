/*
 * Makes the AI jobs callable over the bridge, turning loosely typed arguments into values that the
 * jobs can work with. Ids go through `idOf`, caps are held within a range, and switches must be
 * real booleans. The calls that start paid work for a company pass through `allowed` first, so the
 * right to add documents is checked before a job begins. The work itself is left to the reader,
 * reread and recheck modules.
 */
import type { Operations, Sender } from '#bridge/operations';
import { assertCan, assertRoleSomewhere } from '#core/identity/access';
import { clamp, idOf, numberOr, texts } from '#shared/values';
import { type ReaderPatch, readerState, setCompanyReader, setReader } from './background-reader';
import { aiForce, type ForceInput, forcedCompany, UNKNOWN_DOCUMENT } from './background-reader/force';
import { recheckRun, recheckStop } from './recheck';
import { recheckEstimate } from './recheck/estimate';
import { aiStatusOf } from './recheck/status';
import { rereadReport, rereadReportCsv } from './reread/report';
import { rereadAll, rereadBatch, rereadStatus, rereadStop } from './reread/run';

const HIGHEST_RUN_CAP_USD = 500;

/**
 * Something that is no number becomes 0, 800 becomes 500 and -3 becomes 0. In a recheck a cap of 0
 * stops the run before its first job.
 */
function runCap(capUsd: unknown): number {
  return clamp(numberOr(capUsd, 0), 0, HIGHEST_RUN_CAP_USD);
}

/** The id as a number, once the person is known to be allowed to spend on the company's documents. */
function allowed(id: number): number {
  // The check comes before the id is returned, so a caller that uses the result as an argument
  // cannot start its job without it.
  assertCan(idOf(id), 'docs.add');
  return idOf(id);
}

export const aiJobOperations = {
  rereadStatus: (_sender: Sender, id: number) => rereadStatus(idOf(id)),
  rereadRun: (_sender: Sender, id: number) => rereadBatch(allowed(id)),
  rereadAll: (_sender: Sender, id: number, capUsd: number) => rereadAll(allowed(id), runCap(capUsd)),
  rereadStop: (_sender: Sender, id: number) => {
    rereadStop(idOf(id));
    return { ok: true };
  },
  rereadReport: (_sender: Sender, id: number) => rereadReport(idOf(id)),
  rereadReportCsv: (_sender: Sender, id: number) => rereadReportCsv(idOf(id)),

  readerState: (_sender: Sender) => readerState(),
  readerSet(_sender: Sender, patch: ReaderPatch) {
    // These settings belong to the device and not to one company, so the right in some company is
    // enough.
    assertRoleSomewhere('docs.add');
    // A field of the wrong type turns into `undefined`, which `setReader` takes as leave
    // unchanged. A NaN gets through the type test but is dropped there.
    return setReader({
      auto: typeof patch?.auto === 'boolean' ? patch.auto : undefined,
      capUsd: typeof patch?.capUsd === 'number' ? patch.capUsd : undefined,
    });
  },
  readerCompanySet: (_sender: Sender, id: number, auto: boolean) => setCompanyReader(allowed(id), auto === true),

  aiForce: async (_sender: Sender, input: ForceInput) => {
    // The company is worked out before the job starts because the right depends on it. For a
    // document it is read from the document's row, so naming another company in the input does not
    // help. `aiForce` works it out again in the same way.
    const mcId = input ? forcedCompany(input) : null;
    return mcId === null ? UNKNOWN_DOCUMENT : aiForce({ ...input, mcId: allowed(mcId) });
  },
  aiRecheckEstimate: (_sender: Sender, id: number) => recheckEstimate(allowed(id)),
  aiRecheckRun: (_sender: Sender, id: number, tasks: string[], capUsd: number) =>
    recheckRun(allowed(id), texts(tasks), runCap(capUsd)),
  aiRecheckStop: (_sender: Sender, id: number) => {
    recheckStop(idOf(id));
    return { ok: true };
  },
  aiOnceStatus: (_sender: Sender, id: number) => aiStatusOf(idOf(id)),
} satisfies Operations;
