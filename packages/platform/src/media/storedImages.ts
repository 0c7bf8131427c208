import { useCallback, useEffect, useState } from 'react';
import { getPlatform } from '../services/platformServices.ts';
import { base64ToBlob } from './objectUrls.ts';

/** The picture of a chat message or of an issue. Ids may be missing while a screen is still loading. */
export interface WantedImage {
  projectId?: string;
  type: 'message' | 'issue';
  sessionId?: string;
  messageId?: string;
  issueId?: string;
}

export interface ShownImage {
  imageUrl?: string;
  isLoading: boolean;
  error?: string;
}

/** Shows a stored picture for as long as its component is on the screen. */
export function useImageStorage(wanted: WantedImage): ShownImage & { reload(): void } {
  const { projectId, type, sessionId, messageId, issueId } = wanted;
  const [shown, setShown] = useState<ShownImage>({ isLoading: true });
  const [loads, setLoads] = useState(0);

  useEffect(() => {
    let imageUrl: string | undefined;
    let isWanted = true;
    setShown({ isLoading: true });
    loadImage({ projectId, type, sessionId, messageId, issueId }).then(
      blob => {
        // A slow picture must not take the place of the one that was asked for after it.
        if (!isWanted) return;
        imageUrl = blob && URL.createObjectURL(blob);
        setShown({ imageUrl, isLoading: false });
      },
      (error: Error) => {
        if (isWanted) setShown({ isLoading: false, error: error.message || 'Failed to load image' });
      },
    );
    return () => {
      isWanted = false;
      if (imageUrl) URL.revokeObjectURL(imageUrl);
    };
  }, [projectId, type, sessionId, messageId, issueId, loads]);

  const reload = useCallback(() => setLoads(count => count + 1), []);
  return { ...shown, reload };
}

/** The evidence picture of an issue. */
export function useIssueImage(projectId?: string, issueId?: string): ReturnType<typeof useImageStorage> {
  return useImageStorage({ projectId, issueId, type: 'issue' });
}

async function loadImage(wanted: WantedImage): Promise<Blob | undefined> {
  const image = completeRef(wanted);
  try {
    const picture = await getPlatform().imageStorage.get(image);
    return picture ? base64ToBlob(picture) : undefined;
  } catch (error) {
    console.error('[useImageStorage] Failed to load image:', error);
    throw error;
  }
}

function completeRef({ projectId, type, sessionId, messageId, issueId }: WantedImage) {
  if (!projectId) throw new Error('projectId is required');
  if (type === 'issue') {
    if (!issueId) throw new Error('issueId required for issue images');
    return { type, projectId, issueId };
  }
  if (!sessionId || !messageId) throw new Error('sessionId and messageId required for message images');
  return { type, projectId, sessionId, messageId };
}
