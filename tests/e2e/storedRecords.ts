/*
 * Writes records straight into the page's database, past the application, so that a test can begin
 * with existing data. The keys of the given object serve as store names.
 */
import type { ProjectRecord, TestPlanRecord } from '@zorvanta/shared-types';
import type { Page } from 'playwright-core';

interface Records {
  projects: ProjectRecord[];
  testPlansV2: TestPlanRecord[];
}

/** As if the user had made them before. */
export async function store(page: Page, records: Records): Promise<void> {
  // Waits until the application has made its database. Opening it below without a version would
  // otherwise create an empty one without these stores.
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).waitFor();
  await page.evaluate(async stores => {
    const opening = indexedDB.open('zorvanta-desktop-tovel');
    await new Promise(resolve => opening.addEventListener('success', resolve));
    const transaction = opening.result.transaction(Object.keys(stores), 'readwrite');
    for (const [name, list] of Object.entries(stores)) {
      for (const record of list) transaction.objectStore(name).put(record);
    }
    // Only a completed transaction has written all records; a single successful put does not prove
    // that.
    await new Promise(resolve => transaction.addEventListener('complete', resolve));
    opening.result.close();
  }, records);
}
