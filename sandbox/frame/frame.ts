/** Runs a set of stand-ins behind one proxy. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { authority } from './certificates';
import { startProxy } from './proxy';
import { createRouter } from './router';
import type { StandIn, StandInContext } from './stand-in';
import { KeptState } from './state';
import { createTraffic, type TrafficControls } from './traffic';

export interface SandboxOptions {
  /** Where the stand-ins' state is kept between runs. Without it, it ends with the sandbox. */
  stateFile?: string;
  /** Hears of each unknown route and each stand-in that threw, as it happens. */
  onProblem?(problem: string): void;
}

export interface Frame extends TrafficControls, Pick<StandInContext, 'keep'> {
  proxyUrl: string;
  /** The hash of the key behind every host's certificate. */
  spki: string;
  /** The variables that send a Node process's requests here. */
  env: Record<string, string>;
  /** The flags that send a browser's requests here. */
  chromiumArgs: string[];
  /** Sends this process's own requests here, until the sandbox stops. */
  captureThisProcess(): void;
  /** Each unknown route and each stand-in that threw. The harnesses fail a test that leaves any. */
  problems(): string[];
  /** Writes the state now, to the state file unless another is named. Requests and `stop` do the former by themselves. */
  save(file?: string): void;
  /** Takes on the state that another sandbox saved. */
  restore(file: string): void;
  stop(): Promise<void>;
}

export async function startFrame<StandIns extends Record<string, StandIn<unknown>>>(
  createStandIns: (context: StandInContext) => StandIns,
  options: SandboxOptions = {},
): Promise<{ frame: Frame; standIns: StandIns }> {
  const state = new KeptState(options.stateFile);
  const traffic = createTraffic();
  const context: StandInContext = { keep: (name, initial) => state.keep(name, initial), park: traffic.park };
  const standIns = createStandIns(context);

  const problems: string[] = [];
  const route = createRouter(Object.values(standIns), (problem) => {
    problems.push(problem);
    options.onProblem?.(problem);
  });
  const certificates = await authority();
  const proxy = await startProxy(
    certificates,
    (request, isRelayed) => traffic.pass(request, route, isRelayed).finally(() => state.saveSoon()),
    (host, target, authorization) =>
      Object.values(standIns)
        .find(({ hosts }) => hosts.includes(host))
        ?.admitTunnel?.(target, authorization) ?? 405,
  );

  const folder = mkdtempSync(join(tmpdir(), 'thistlecomb-sandbox-'));
  const authorityFile = join(folder, 'authority.pem');
  writeFileSync(authorityFile, certificates.pem);
  const env = { ...proxyVariables(proxy.url), NODE_USE_ENV_PROXY: '1', NODE_EXTRA_CA_CERTS: authorityFile };

  let restoreProxy: (() => void) | undefined;
  let stopping: Promise<void> | undefined;
  async function stop(): Promise<void> {
    await proxy.close();
    restoreProxy?.();
    state.save();
    rmSync(folder, { recursive: true, force: true });
  }

  const frame: Frame = {
    ...traffic.controls,
    keep: context.keep,
    proxyUrl: proxy.url,
    spki: certificates.spki,
    env,
    chromiumArgs: [`--proxy-server=${proxy.url}`, `--ignore-certificate-errors-spki-list=${certificates.spki}`],
    captureThisProcess() {
      tls.setDefaultCACertificates([certificates.pem]);
      restoreProxy ??= http.setGlobalProxyFromEnv(env);
    },
    problems: () => [...problems],
    save: (file) => state.save(file),
    restore: (file) => state.restore(file),
    stop: () => (stopping ??= stop()),
  };
  return { frame, standIns };
}

/** In both spellings, so that no proxy setting of the machine's own wins over ours. */
function proxyVariables(url: string): Record<string, string> {
  const direct = 'localhost,127.0.0.1';
  return { HTTPS_PROXY: url, https_proxy: url, HTTP_PROXY: url, http_proxy: url, NO_PROXY: direct, no_proxy: direct };
}
