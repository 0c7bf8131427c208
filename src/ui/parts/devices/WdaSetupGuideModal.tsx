/*
 * Shows the manual steps that bring WebDriverAgent onto an iPhone, with a button to check the
 * result. It keeps no state: the parent mounts it, runs the check and passes the progress back in.
 * What the check found appears in the parent's status line, not in the guide.
 */
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import styles from './devices.module.css';

interface WdaSetupGuideModalProps {
  /**
   * Shared with the Recheck button of the parent, so a check started from either one shows in
   * both.
   */
  isChecking: boolean;
  /**
   * Nothing is awaited here. The end of a check shows only by isChecking turning false.
   */
  onCheckStatus: () => void;
  /**
   * Has to unmount the guide, since the modal is rendered with open fixed to true.
   */
  onClose: () => void;
}

export function WdaSetupGuideModal({ isChecking, onCheckStatus, onClose }: WdaSetupGuideModalProps) {
  // The steps build on each other. With a free account the first run may stop at the trust prompt,
  // which is why the last step runs the test again.
  return (
    <Modal open title="Setup WebDriverAgent" maxWidth={560} onClose={onClose}>
      <ol className={styles.steps}>
        <li>Install Xcode from the Mac App Store (if not already installed).</li>
        <li>
          Clone the WebDriverAgent project:
          <code className={styles.command}>git clone https://github.com/appium/WebDriverAgent.git</code>
        </li>
        <li>
          Open <code>WebDriverAgent.xcodeproj</code> in Xcode.
        </li>
        <li>Connect your iPhone via USB.</li>
        <li>Select your iPhone as the build target in Xcode.</li>
        <li>
          For both the <b>WebDriverAgentLib</b> and <b>WebDriverAgentRunner</b> targets in the left sidebar:
          <br />• Go to <b>Signing & Capabilities</b>
          <br />• Check <b>Automatically manage signing</b>
          <br />• Select your Team from the dropdown
          <br />• Change the Bundle Identifier to a unique value (e.g.{' '}
          <code>com.yourname.WebDriverAgentRunner</code>)
        </li>
        <li>
          Select the <b>WebDriverAgentRunner</b> scheme from the scheme picker at the top of Xcode (next to
          the device selector).
        </li>
        <li>
          Click <b>Product → Test</b> (or press <b>Cmd+U</b>) to build and deploy WDA.
        </li>
        <li>
          If prompted to trust the developer certificate on your iPhone (free accounts only):
          <br />
          <b>Settings → General → VPN & Device Management</b> → tap your developer certificate → Trust, then
          run <b>Cmd+U</b> again.
        </li>
      </ol>
      <p>
        WDA stays running as long as Xcode's test session is active. A paid Apple Developer account ($99/year)
        is recommended — free accounts require re-signing every 7 days.
      </p>
      <ModalActions>
        <Button loading={isChecking} onClick={onCheckStatus}>
          {isChecking ? 'Checking...' : 'Check Status'}
        </Button>
        <Button variant="primary" onClick={onClose}>
          Done
        </Button>
      </ModalActions>
    </Modal>
  );
}
