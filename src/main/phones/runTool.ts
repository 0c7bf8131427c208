import { execFile } from 'node:child_process';

/** A picture of a phone's screen fits in. */
const MAX_OUTPUT_BYTES = 20 * 2 ** 20;

export interface ToolRun {
  limitMs: number;
  signal?: AbortSignal;
}

export interface ToolOutput {
  stdout: Buffer;
  stderr: string;
}

/** A program that did not start, ended badly or took too long. */
export class ToolError extends Error {
  override name = 'ToolError';
  isMissing = false;
  timedOut = false;
  stdout = '';
}

/** Runs a program without a shell, so nothing in its parameters is read as a command. */
export function runTool(
  program: string,
  parameters: readonly string[],
  { limitMs, signal }: ToolRun,
): Promise<ToolOutput> {
  const options = {
    encoding: 'buffer',
    timeout: limitMs,
    maxBuffer: MAX_OUTPUT_BYTES,
    signal,
    windowsHide: true,
  } as const;
  return new Promise((resolve, reject) => {
    execFile(program, parameters, options, (error, stdout, stderr) => {
      if (!error) return resolve({ stdout, stderr: String(stderr) });
      if (signal?.aborted) return reject(signal.reason);
      const timedOut = error.killed === true;
      const message = timedOut
        ? `${error.message.trim()}\nNo answer within ${limitMs / 1000} s`
        : error.message;
      const isMissing = error.code === ('ENOENT' as unknown);
      reject(
        Object.assign(new ToolError(message, { cause: error }), {
          isMissing,
          timedOut,
          stdout: String(stdout),
        }),
      );
    });
  });
}
