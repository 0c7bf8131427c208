import { appStore, hostFailureText, showToast } from '@zorvanta/platform';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { useCardChat } from '../../parts/transcript/cardChat.ts';

/** Stands in a chat whose user has approved everything to come, and may think better of it. */
export function AutopilotNotice() {
  const { changeConfig, focusMessageBox } = useCardChat();
  const askAgain = async () => {
    try {
      await changeConfig({ autoApprove: false });
      focusMessageBox();
    } catch (error) {
      showToast(appStore, `Nothing was changed: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  return (
    <Notice
      actions={
        <Button size="sm" onClick={askAgain}>
          Ask me again
        </Button>
      }
    >
      In this chat the agent asks you nothing, and decides by itself.
    </Notice>
  );
}
