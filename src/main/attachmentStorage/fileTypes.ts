import { extname } from 'node:path';
import type { AttachmentMeta } from '@zorvanta/shared-types';

const MIME_TYPES: Record<string, string> = {
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
  '.csv': 'text/csv',
  '.xml': 'application/xml',
  '.html': 'text/html',
  '.js': 'application/javascript',
  '.ts': 'text/typescript',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.pdf': 'application/pdf',
  '.zip': 'application/zip',
};

const TEXTS_OF_APPLICATIONS = ['application/json', 'application/xml', 'application/javascript'];

export function mimeTypeOf(fileName: string): string {
  return MIME_TYPES[extname(fileName).toLowerCase()] ?? 'application/octet-stream';
}

export function categoryOf(mimeType: string): AttachmentMeta['category'] {
  if (mimeType.startsWith('image/')) return 'image';
  return mimeType.startsWith('text/') || TEXTS_OF_APPLICATIONS.includes(mimeType) ? 'text' : 'binary';
}
