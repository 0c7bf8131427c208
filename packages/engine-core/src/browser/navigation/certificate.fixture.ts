/*
 * Puts together a certificate byte by byte and returns it with its private key, both as PEM text.
 * Larger parts wrap smaller finished ones, because each carries the length of its content in
 * front. The signature therefore comes last, over the finished statement.
 */
import { generateKeyPairSync, sign } from 'node:crypto';

/** One value in the binary form of certificates: what it is, how long, and its content. */
function encode(type: number, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content);
  const size = body.length;
  // Below 128 the size is its own length byte. Above that, a first byte tells how many length
  // bytes follow: 300 becomes 0x82, 0x01, 0x2c. Two of them reach up to 65,535.
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([type, ...length]), body]);
}
const list = (...items: Buffer[]) => encode(0x30, ...items);
const bits = (content: Buffer) => encode(0x03, Buffer.from([0]), content);
const time = (year: number) => encode(0x17, Buffer.from(`${year % 100}0101000000Z`));

const ECDSA_WITH_SHA256 = list(encode(0x06, Buffer.from('2a8648ce3d040302', 'hex')));
const COMMON_NAME = encode(0x06, Buffer.from('550403', 'hex'));

/** A new certificate that vouches for itself, so no browser trusts it. */
export function makeCertificate(): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = list(encode(0x31, list(COMMON_NAME, encode(0x0c, Buffer.from('test')))));
  const thisYear = new Date().getFullYear();
  const statement = list(
    encode(0x02, Buffer.from([1])),
    ECDSA_WITH_SHA256,
    name,
    list(time(thisYear - 1), time(thisYear + 2)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
  );
  // The algorithm stands here and inside the signed statement, and both must agree.
  const certificate = list(statement, ECDSA_WITH_SHA256, bits(sign('sha256', statement, privateKey)));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.toString('base64')}\n-----END CERTIFICATE-----\n`,
  };
}
