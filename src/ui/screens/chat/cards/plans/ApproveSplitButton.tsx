/*
 * Joins an approve button with a menu that opens upwards and holds one wider choice, to approve
 * all that is still to come. No state is kept here: each choice calls its own callback, and
 * whoever renders the control does the work and disables it meanwhile.
 */
import { Check, ChevronUp } from 'lucide-react';
import { Button, IconButton } from '../../../../kit/Button.tsx';
import { Menu, MenuItem } from '../../../../kit/Menu.tsx';
import styles from './ApproveSplitButton.module.css';

export interface ApproveSplitButtonProps {
  onApprove: () => void;
  /** Now and from now on. */
  onApproveAll: () => void;
  /**
   * Blocks the button and the trigger of the menu together, so neither way of approving can be
   * started.
   */
  disabled?: boolean;
  /**
   * Changes the main button only; the entry in the menu keeps its text.
   */
  label?: string;
  testId?: string;
}

export function ApproveSplitButton({
  onApprove,
  onApproveAll,
  disabled = false,
  label = 'Approve',
  testId = 'checkpoint-approve',
}: ApproveSplitButtonProps) {
  return (
    <div className={styles.control}>
      <Button
        size="sm"
        variant="primary"
        icon={<Check size={14} />}
        disabled={disabled}
        className={styles.main}
        data-testid={testId}
        onClick={onApprove}
      >
        {label}
      </Button>
      <Menu
        side="top"
        align="end"
        trigger={
          <IconButton
            label="More approve options"
            size="sm"
            variant="primary"
            disabled={disabled}
            className={styles.more}
          >
            <ChevronUp size={14} />
          </IconButton>
        }
      >
        <MenuItem onClick={onApproveAll}>
          <span>
            Approve all remaining
            <span className={styles.note}>Skip future checkpoints — agent runs to completion</span>
          </span>
        </MenuItem>
      </Menu>
    </div>
  );
}
