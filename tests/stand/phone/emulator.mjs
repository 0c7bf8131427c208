// The `emulator` command of the stand: the process that made the phones starts them, and says what to print.
import { createConnection } from 'node:net';

const [port, ...options] = process.argv.slice(2);
const socket = createConnection({ port: Number(port), host: '127.0.0.1' });
let exitCode = 0;
socket.write(`${JSON.stringify(options)}\n`);
socket.setEncoding('utf8');
socket.on('data', text => {
  if (text.includes('ERROR')) exitCode = 1;
  process.stdout.write(text);
});
socket.on('error', () => {
  exitCode = 1;
});
// It runs for as long as its phone does, and the phone ends with it.
socket.on('close', () => process.exit(exitCode));
