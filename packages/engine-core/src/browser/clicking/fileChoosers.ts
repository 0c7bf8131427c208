import type { ElementHandle, Page } from 'playwright-core';
import type { FileInputState } from '../../inPage/fields/fileInputs.ts';
import { askElement, askPage } from '../pageTools.ts';

/** A page wants files. */
export interface FileRequest {
  input: Promise<FileInputState>;
}

interface Receiver {
  receive?: (request: FileRequest) => void;
}

const receivers = new WeakMap<Page, Receiver>();

/**
 * The next time that this page asks for files. Its chooser never opens: it is a window of the system, where no agent
 * can act. The input is marked instead, so that the next upload is for it.
 */
export function nextFileRequest(page: Page): Promise<FileRequest> {
  const receiver = receivers.get(page) ?? listen(page);
  return new Promise(resolve => {
    receiver.receive = resolve;
  });
}

function listen(page: Page): Receiver {
  const receiver: Receiver = {};
  receivers.set(page, receiver);
  // Stays for the page's life, because a page may ask late.
  page.on('filechooser', chooser => {
    const input = markInput(page, chooser.element());
    // The page may have gone meanwhile, and its input with it. Only a click that still waits wants to know.
    input.catch(() => {});
    receiver.receive?.({ input });
  });
  return receiver;
}

async function markInput(page: Page, chosen: ElementHandle): Promise<FileInputState> {
  await Promise.allSettled(page.frames().map(frame => askPage(frame, 'unmarkFileInputs')));
  // The driver hands the input over in a world of its own, where the page tools are not.
  const frame = (await chosen.ownerFrame()) ?? page.mainFrame();
  const input = (await frame.evaluateHandle(element => element, chosen)) as ElementHandle;
  await askElement(input, 'chooseFileInput');
  return askElement(input, 'describeFileInput');
}
