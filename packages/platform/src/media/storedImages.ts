import { useCallback, useEffect, useState } from 'react';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getPlatform } from '../services/platformServices.ts';
import { base64ToBlob } from './objectUrls.ts';

/** The picture of a chat message or of an issue. Ids may be missing while a screen is still loading. */
export interface WantedImage {
  projectId?: string;
  type: 'message' | 'issue';
  sessionId?: string;
  messageId?: string;
  issueId?: string;
  /** Where a picture of an issue from another machine lies, if the issue is in no list yet. */
  url?: string;
}

export interface ShownImage {
  imageUrl?: string;
  isLoading: boolean;
  error?: string;
}

/** Shows a stored picture for as long as its component is on the screen. */
export function useImageStorage(wanted: WantedImage): ShownImage & { reload(): void } {
  const { projectId, type, sessionId, messageId, issueId, url } = wanted;
  const [shown, setShown] = useState<ShownImage>({ isLoading: true });
  const [loads, setLoads] = useState(0);

  useEffect(() => {
    let imageUrl: string | undefined;
    let isWanted = true;
    const forget = () => imageUrl && URL.revokeObjectURL(imageUrl);
    setShown({ isLoading: true });
    loadImage({ projectId, type, sessionId, messageId, issueId, url }).then(
      loaded => {
        imageUrl = loaded;
        if (isWanted) setShown({ imageUrl, isLoading: false });
        // A slow picture must not take the place of the one that was asked for after it.
        else forget();
      },
      (error: Error) => {
        if (isWanted) setShown({ isLoading: false, error: error.message || 'Failed to load image' });
      },
    );
    return () => {
      isWanted = false;
      forget();
    };
  }, [projectId, type, sessionId, messageId, issueId, url, loads]);

  const reload = useCallback(() => setLoads(count => count + 1), []);
  return { ...shown, reload };
}

/** The evidence picture of an issue. */
export function useIssueImage(
  projectId?: string,
  issueId?: string,
  url?: string,
): ReturnType<typeof useImageStorage> {
  return useImageStorage({ projectId, issueId, url, type: 'issue' });
}

async function loadImage(wanted: WantedImage): Promise<string | undefined> {
  const image = completeRef(wanted);
  const { imageStorage, data } = getPlatform();
  try {
    let picture = await imageStorage.get(image);
    if (!picture && image.type === 'issue') {
      // Found on another machine.
      const url = wanted.url ?? (await data.issues.get(image.issueId))?.screenshotUrl;
      if (url && !getDesktopApi()) return url;
      if (url) picture = await imageStorage.get({ ...image, url });
    }
    return picture ? URL.createObjectURL(base64ToBlob(picture)) : undefined;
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
