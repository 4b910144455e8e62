/** Which companies are coming down to this Mac for the first time, and how far they have come. */
import type { RestoreProgress } from '#core/sync/restore-progress';
import type { VaultProgress } from '#core/sync/vault/progress';
import { now } from '#shared/clock';
import { sumBy, unique } from '#shared/collections';
import { fractionOf } from './status-words/state';

export type VaultReport = Pick<
  VaultProgress,
  'managedClientId' | 'phase' | 'partsDone' | 'partsTotal' | 'filesDone' | 'filesTotal' | 'transactions'
>;

export interface SetupState {
  /** Some company is on its way. */
  active: boolean;
  total: number;
  ready: number;
  /** How far the whole arrival has come, from 0 to 1. */
  frac: number;
  /** The one company that is arriving. */
  only: number | null;
  /** When the last round finished, until it is cleared. */
  doneAt: number | null;
}

const SETTLED = new Set<VaultReport['phase']>(['done', 'empty', 'failed']);

export class Arrivals {
  private readonly vaults = new Map<number, VaultReport>();
  private readonly restores = new Map<number, RestoreProgress['phase']>();
  /** The companies of the current arrival. */
  private readonly round = new Set<number>();
  private finishedAt: number | null = null;
  private wasActive = false;

  noteRestore(id: number, phase: RestoreProgress['phase']): void {
    this.restores.set(id, phase);
    if (phase === 'restoring') this.round.add(id);
    this.noteChange();
  }

  /** A company that `wasHere` before is only refreshing its copy. */
  noteVault(report: VaultReport, wasHere: boolean): void {
    this.vaults.set(report.managedClientId, report);
    if (report.phase === 'ledger' && report.transactions === 0 && !wasHere) this.round.add(report.managedClientId);
    this.noteChange();
  }

  isOnItsWay(id: number): boolean {
    if (this.restores.get(id) === 'restoring') return true;
    const vault = this.vaults.get(id);
    return vault !== undefined && this.round.has(id) && !SETTLED.has(vault.phase);
  }

  state(): SetupState {
    const counted = unique([...this.vaults.keys(), ...this.restores.keys()]).filter(
      (id) => this.vaults.get(id)?.phase !== 'empty' || this.round.has(id),
    );
    const coming = counted.filter((id) => this.isOnItsWay(id)).length;
    const [first = null] = this.round;
    return {
      active: coming > 0,
      total: counted.length,
      ready: counted.filter((id) => this.isReady(id)).length,
      frac: counted.length > 0 ? sumBy(counted, (id) => this.fraction(id)) / counted.length : 1,
      only: this.round.size === 1 && coming <= 1 ? first : null,
      doneAt: coming > 0 ? null : this.finishedAt,
    };
  }

  clearFinishedRound(): void {
    if (this.state().active) return;
    this.round.clear();
    this.finishedAt = null;
  }

  private noteChange(): void {
    const { active } = this.state();
    if (active) this.finishedAt = null;
    else if (this.wasActive) this.finishedAt = now();
    this.wasActive = active;
  }

  private isReady(id: number): boolean {
    const hasEnded = this.restores.get(id) === 'done' || SETTLED.has(this.vaults.get(id)?.phase ?? 'done');
    return hasEnded && !this.isOnItsWay(id);
  }

  /** The ledger is the first three tenths of the way, the documents are the rest. */
  private fraction(id: number): number {
    const vault = this.vaults.get(id);
    if (!vault) return this.restores.get(id) === 'restoring' ? 0.1 : 1;
    const { phase, partsDone, partsTotal, filesDone, filesTotal } = vault;
    if (SETTLED.has(phase)) return 1;
    if (phase === 'documents') return 0.3 + 0.7 * (filesTotal > 0 ? Math.min(1, filesDone / filesTotal) : 1);
    return phase === 'ledger' ? 0.05 + 0.25 * fractionOf({ done: partsDone, total: partsTotal }) : 0.03;
  }
}
