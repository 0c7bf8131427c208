// What the page and the thread that makes its videos tell each other.
import type { VideoFormat } from '@zorvanta/shared/records';

export type ToEncoder =
  /** `at` counts milliseconds from the recording's start; `picture` is a JPEG or PNG as base64. */
  | { id: number; at: number; picture: string }
  /** Asks for the video until then. */
  | { id: number; at: number; question: number; isOver: boolean };

export interface FromEncoder {
  question: number;
  /** Absent when nothing was recorded. */
  video?: RecordedVideo;
}

export interface RecordedVideo {
  blob: Blob;
  format: VideoFormat;
  durationMs: number;
}
