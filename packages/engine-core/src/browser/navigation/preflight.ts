// Looks whether a start address can be reached at all. It runs beside the browser's own attempt, which it never holds
// up, and explains the failure when there is one.
import { lookup } from 'node:dns/promises';
import { connect } from 'node:net';
import { classifyHost, type PreflightFailure, reasonToMessage } from '../../errors/preflightErrors.ts';
import { readEnv } from '../../ground/env.ts';
import { withLimit } from '../limits.ts';

const STEP_LIMIT_MS = 3_000;
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'];

export async function findObstacle(url: string): Promise<PreflightFailure | undefined> {
  const { protocol, hostname, port } = new URL(url);
  const isWeb = protocol === 'http:' || protocol === 'https:';
  // Private hosts are for the user's network to know, and behind a proxy other names and ways count.
  if (!isWeb || classifyHost(hostname) || isBehindProxy()) return undefined;

  const address = await resolve(hostname);
  if (!address) {
    return {
      ok: false,
      reason: 'dns_failed',
      message: reasonToMessage('dns_failed', hostname),
      detail: { host: hostname, layer: 'dns' },
    };
  }
  if (classifyHost(address)) return undefined;

  const probedPort = Number(port) || (protocol === 'https:' ? 443 : 80);
  if (await accepts(hostname, probedPort)) return undefined;
  const detail = { host: hostname, address, port: probedPort, layer: 'tcp' };
  if (protocol === 'http:' && !port && (await accepts(hostname, 443))) {
    const suggestedUrl = url.replace(/^http:/, 'https:');
    const message = `${hostname} isn't responding on http://, but https:// is. Use ${suggestedUrl} instead.`;
    return { ok: false, reason: 'tcp_unreachable', message, suggestedUrl, detail };
  }
  const message = `Couldn't open a connection to ${hostname} from this computer. The server may be down, or a firewall may block the way.`;
  return { ok: false, reason: 'tcp_unreachable', message, detail };
}

function isBehindProxy(): boolean {
  return PROXY_VARIABLES.some(name => readEnv(name) || readEnv(name.toLowerCase()));
}

/** A company's proxy often refuses what stands inside its network, and this machine reaches that by itself. */
export async function needsProxy(url: string): Promise<boolean> {
  const { hostname } = new URL(url);
  if (!isBehindProxy() || classifyHost(hostname)) return false;
  return !classifyHost((await resolve(hostname)) ?? hostname);
}

async function resolve(host: string): Promise<string | undefined> {
  const name = host.replace(/^\[|\]$/g, '');
  const answer = await withLimit('DNS', STEP_LIMIT_MS, lookup(name)).catch(() => undefined);
  return answer?.address;
}

function accepts(host: string, port: number): Promise<boolean> {
  return new Promise(done => {
    const socket = connect({ host: host.replace(/^\[|\]$/g, ''), port, timeout: STEP_LIMIT_MS });
    const finish = (answer: boolean) => {
      socket.destroy();
      done(answer);
    };
    socket
      .once('connect', () => finish(true))
      .once('timeout', () => finish(false))
      .once('error', () => finish(false));
  });
}
