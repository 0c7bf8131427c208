/*
 * Tells the user that the cloud agent cannot reach the given address and offers the desktop app;
 * it is open for as long as it is mounted, so `onClose` must make the parent stop rendering it.
 */
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { DownloadDesktop } from '../account/DownloadDesktop.tsx';

export function LocalUrlDialog({ address, onClose }: { address: string; onClose: () => void }) {
  return (
    <Modal open onClose={onClose} title="Testing a local or private URL">
      <p>
        The cloud agent can’t reach {address} — it only sees your machine through Zorvanta Desktop. Install
        the desktop app to test local and private URLs.
      </p>
      <ModalActions>
        <Button onClick={onClose}>Close</Button>
        <DownloadDesktop />
      </ModalActions>
    </Modal>
  );
}
