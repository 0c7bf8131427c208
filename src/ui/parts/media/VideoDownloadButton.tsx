import { usePlatform, type VideoSource } from '@zorvanta/platform';
import { CloudDownload } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';

export interface VideoDownloadButtonProps {
  /** Asked when the user wants the file. */
  getSource: () => Promise<VideoSource>;
  /** Not called when the user changes their mind. */
  onError: (text: string) => void;
}

/** Lets the user keep a recording as a file. */
export function VideoDownloadButton({ getSource, onError }: VideoDownloadButtonProps) {
  const { video } = usePlatform().service;
  const [isRunning, setIsRunning] = useState(false);
  const download = async () => {
    setIsRunning(true);
    try {
      const result = await video.download(await getSource());
      if (!result.ok && 'error' in result) onError(result.error);
    } catch (error) {
      onError((error as Error).message);
    } finally {
      setIsRunning(false);
    }
  };
  return (
    <IconButton label="Download video" disabled={isRunning} onClick={download}>
      <CloudDownload size={18} />
    </IconButton>
  );
}
