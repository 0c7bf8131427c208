import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { TestAssetStorageService } from '../testAssetStorage/testAssetStorageService.ts';

export function createTestAssetsHandlers(
  storage: TestAssetStorageService,
): MemberHandlers<'testAssetStorage'> {
  return {
    'test-asset:get-absolute-path': storedPath => storage.getAbsolutePath(storedPath),
    'test-asset:delete-multiple': storedPaths => storage.deleteMultiple(storedPaths),
  };
}
