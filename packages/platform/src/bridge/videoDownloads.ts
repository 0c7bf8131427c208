import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { VideoSaveResult } from '@zorvanta/shared/records';

/** A recording that the user wants to keep as a file, wherever it lies. */
export type VideoSource = { filename: string } & (
  | { kind: 'blob'; blob: Blob }
  | { kind: 'blobUrl'; blobUrl: string }
  | { kind: 'localPath'; localPath: string }
  | { kind: 'url'; url?: string }
);

export interface VideoDownloads {
  download(source: VideoSource): Promise<VideoSaveResult>;
}

/** The user picks the place in a dialog of the host. */
export function createDesktopVideoDownloads(video: DesktopAPI['video']): VideoDownloads {
  return {
    async download(source) {
      const { kind, filename } = source;
      switch (kind) {
        case 'blob':
          return video.save({ kind: 'buffer', buffer: await bytesOf(source.blob), filename });
        case 'blobUrl': {
          const response = await fetch(source.blobUrl);
          if (!response.ok) return { ok: false, error: `blobUrl fetch failed: ${response.status}` };
          const blob = await response.blob();
          const name = withVideoExtension(filename, blob.type);
          return video.save({ kind: 'buffer', buffer: await bytesOf(blob), filename: name });
        }
        case 'localPath':
          return video.save({ kind, localPath: source.localPath, filename });
        case 'url':
          return source.url
            ? video.save({ kind, url: source.url, filename })
            : { ok: false, error: 'url missing for url kind' };
        default:
          return { ok: false, error: 'unknown kind' };
      }
    },
  };
}

async function bytesOf(blob: Blob): Promise<Uint8Array> {
  return new Uint8Array(await blob.arrayBuffer());
}

/** Players go by the ending, so it has to say what the file really holds. */
export function withVideoExtension(filename: string, mimeType: string): string {
  const type = mimeType.toLowerCase();
  const extension = ['webm', 'mp4'].find(format => type.includes(format));
  return extension ? `${filename.replace(/\.(?:webm|mp4)$/i, '')}.${extension}` : filename;
}
