/** The run that the VAT tab shows: preparing it, keeping it and saving its files. */
import type { FrozenRunSummary } from '#core/vat/frozen-runs';
import type { ShownVatRun } from '#core/vat/runs/record';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { singleFlight } from '#shared/async';
import { now } from '#shared/clock';
import { freezeRun, saveFiles } from '../calls';
import { countSupplierNumbers, type TabPeriod } from './model';

export interface PreparedRun {
  phase: 'prepared';
  preview: ShownVatRun;
  at: number;
  kept: FrozenRunSummary | null;
}

/** There is a preview only while it is the chosen period's, so another period's run can never be kept by mistake. */
export type RunState = PreparedRun | { phase: 'preparing'; askVies: boolean } | { phase: 'failed'; error: string };

export class TabRun {
  state: RunState = { phase: 'preparing', askVies: false };
  /** How many numbers the last preparation with VIES had; null before there was one. */
  viesNumbers: number | null = null;
  period: TabPeriod;
  readonly #mcId: number;
  readonly #onChange: () => void;
  #running: Promise<void> | null = null;

  constructor(mcId: number, period: TabPeriod, onChange: () => void) {
    this.#mcId = mcId;
    this.period = period;
    this.#onChange = onChange;
  }

  get prepared(): PreparedRun | null {
    return this.state.phase === 'prepared' ? this.state : null;
  }

  /** A request while a preparation is under way is ignored. */
  prepare({ askVies = false, period = this.period } = {}): Promise<void> {
    this.#running ??= this.#prepare(period, askVies).finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** After a change that a preparation under way may not have seen. */
  async prepareAgain(): Promise<void> {
    await this.#running;
    await this.prepare();
  }

  /** Saving keeps the run too, so a second press may come while the first is under way. */
  readonly keep = singleFlight(() => this.#keep());

  async save(): Promise<void> {
    const run = await this.keep();
    if (run) await saveFiles(run.runId);
  }

  async #keep(): Promise<FrozenRunSummary | null> {
    const { prepared, period } = this;
    if (!prepared || prepared.kept) return prepared?.kept ?? null;
    const run = await freezeRun(this.#mcId, prepared.preview.summary.inputsHash);
    if (!run) {
      // Mostly something changed meanwhile, and each further press would be refused like this one.
      void this.prepareAgain();
      return null;
    }
    prepared.kept = run;
    toast(`The ${period.label} run is kept${run.signature ? ' and signed' : ''}`);
    this.#onChange();
    raisePageEvent('quendrill:ledger-changed', { managedClientId: this.#mcId });
    return run;
  }

  async #prepare(period: TabPeriod, askVies: boolean): Promise<void> {
    const { from, to } = period;
    this.period = period;
    this.#enter({ phase: 'preparing', askVies });
    const answer = await orRefusal(bridge.vatRunPrepare(this.#mcId, from, to, { askVies }));
    if (!answer.ok) return this.#enter({ phase: 'failed', error: answer.error });
    const { preview, kept } = answer;
    if (askVies) this.viesNumbers = countSupplierNumbers(preview);
    this.#enter({ phase: 'prepared', preview, at: now(), kept });
  }

  #enter(state: RunState): void {
    this.state = state;
    this.#onChange();
  }
}
