import { getDesktopApi } from '@zorvanta/platform';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { ImageStorage } from './ImageStorage.tsx';
import { WebStorage } from './WebStorage.tsx';

export function StorageSection() {
  const images = getDesktopApi()?.imageStorage;
  return (
    <CollapsibleSection label="Storage">
      {images ? <ImageStorage images={images} /> : <WebStorage />}
    </CollapsibleSection>
  );
}
