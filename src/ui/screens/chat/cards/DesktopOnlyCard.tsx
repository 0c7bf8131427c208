import { Notice } from '../../../kit/Notice.tsx';
import { DownloadDesktop } from '../../../parts/account/DownloadDesktop.tsx';
import type { CardProps } from '../../../parts/transcript/transcriptContext.ts';

/** The user's own machine is out of reach for agents elsewhere, and this is the way to those that reach it. */
export const DesktopOnlyCard = ({ message }: CardProps) => (
  // It is read out when it happens, not whenever it comes into view.
  <Notice role="note" title={message.text} actions={<DownloadDesktop />}>
    The desktop app can connect to your local development server and run tests against localhost URLs.
  </Notice>
);
