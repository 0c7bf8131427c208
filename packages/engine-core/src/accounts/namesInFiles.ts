// People also hand over accounts in files. What agents do with them goes into reports and plans, as it does with typed ones.
import { textIn } from '@zorvanta/shared-types';
import type { IAttachmentStorageService, IFileReadService } from '../contracts/files.ts';

interface FileServices {
  attachmentStorageService?: IAttachmentStorageService;
  fileReadService?: IFileReadService;
}

/** The same services, which give texts as `nameSecrets` does: with names in the place of passwords. */
export function withNamesInFiles(
  { attachmentStorageService: storage, fileReadService: files }: FileServices,
  nameSecrets: (text: string) => Promise<string>,
): FileServices {
  const withNames = async <Text extends { content: string }>(file: Text): Promise<Text> => ({
    ...file,
    content: await nameSecrets(file.content),
  });
  const read: IAttachmentStorageService['read'] = async path => withNames(await storage!.read(path));
  const readBinary: IAttachmentStorageService['readBinary'] = async path => {
    const file = await storage!.readBinary(path);
    const text = textIn(file.data);
    return text === undefined ? file : { ...file, data: new TextEncoder().encode(await nameSecrets(text)) };
  };
  const readFile: IFileReadService['readFile'] = async (...request) =>
    withNames(await files!.readFile(...request));
  // The page's bridge to the host is frozen, and takes no assignment, not even in what is made from it.
  return {
    ...(storage && {
      attachmentStorageService: Object.create(storage, {
        read: { value: read },
        readBinary: { value: readBinary },
      }),
    }),
    ...(files && { fileReadService: Object.create(files, { readFile: { value: readFile } }) }),
  };
}
