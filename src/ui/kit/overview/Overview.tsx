// Every control in every state, for those who build the application: `npx vite`, then /kit/overview/ in a browser.
// It belongs to no build.
import '../base.css';
import { Bug, Ellipsis, FolderOpen, Pencil, Play, Plus, Search, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { MemoryRouter } from 'react-router';
import { Button, type ButtonSize, type ButtonVariant, IconButton } from '../Button.tsx';
import { CardLink } from '../Card.tsx';
import { ChartRow } from '../ChartRow.tsx';
import { CollapsibleSection } from '../CollapsibleSection.tsx';
import { EmptyState } from '../EmptyState.tsx';
import { Field, Input, TextArea } from '../Input.tsx';
import { LabelChip } from '../LabelChip.tsx';
import { ListRow, RowList } from '../ListRow.tsx';
import { Logo } from '../Logo.tsx';
import { Markdown } from '../Markdown.tsx';
import { Menu, MenuItem, MenuLabel } from '../Menu.tsx';
import { Modal, ModalActions } from '../Modal.tsx';
import { Notice, type NoticeTone } from '../Notice.tsx';
import { PageColumn } from '../PageColumn.tsx';
import { PageHeader } from '../PageHeader.tsx';
import { Panel } from '../Panel.tsx';
import { PointMenu } from '../PointMenu.tsx';
import { Popover } from '../Popover.tsx';
import { RunAllSplitButton, type RunMode } from '../RunAllSplitButton.tsx';
import { Select } from '../Select.tsx';
import { SettingRow } from '../SettingRow.tsx';
import { Skeleton, SkeletonText } from '../Skeleton.tsx';
import { SortableList } from '../SortableList.tsx';
import { Spinner } from '../Spinner.tsx';
import { StatusPill } from '../StatusPill.tsx';
import { TabPanel, Tabs } from '../Tabs.tsx';
import { ToastList, type ToastView } from '../ToastList.tsx';
import { Checkbox, RadioGroup, Switch } from '../Toggles.tsx';
import { Tooltip } from '../Tooltip.tsx';
import styles from './Overview.module.css';
import { AGENT_TEXT, LABELS, LONG_NAME, MODELS, TOASTS } from './samples.ts';

/**
 * Mounts the overview into an element that the caller supplies. React takes over what is inside
 * it, so call this once for each element: two roots on the same one would not know of each other.
 */
export function showOverview(root: HTMLElement) {
  createRoot(root).render(<Overview />);
}

/**
 * Stacks the groups in one page column and holds no state itself: each group keeps its own, so a
 * change in one does not redraw the others. The router lives in memory, which means that
 * navigating through it leaves the browser's address alone. It declares no routes, so the same
 * groups stay drawn whatever path a card or a list row leads to. Links in the agents' text are
 * only written to the console.
 */
export function Overview() {
  return (
    <MemoryRouter>
      <PageColumn>
        <Headers />
        <main className={styles.groups}>
          <Buttons />
          <Fields />
          <Choices />
          <Popups />
          <Boxes />
          <Marks />
          <Lists />
          <Group name="Agents' texts">
            <Markdown text={AGENT_TEXT} onOpenLink={url => console.info('opens', url)} />
          </Group>
          <Waiting />
        </main>
      </PageColumn>
    </MemoryRouter>
  );
}

/**
 * Puts the heading and the samples into the same section as siblings. Controls that belong side by
 * side therefore go into a `Row` first, while a child given directly, like the button with the
 * long name, stands by itself.
 */
function Group({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section className={styles.group}>
      <h2 className={styles.name}>{name}</h2>
      {children}
    </section>
  );
}

/**
 * Takes nothing but children. The `key` that `Buttons` gives it is read by React and does not
 * arrive here.
 */
const Row = ({ children }: { children: ReactNode }) => <div className={styles.row}>{children}</div>;

/**
 * Shows a page header that can really be edited: a new title comes in through `onTitleEdit`, is
 * kept here and goes back down as `title`. Going back and running have empty handlers, because
 * there is nothing behind them on this page.
 */
function Headers() {
  const [title, setTitle] = useState('Checkout with a saved card');
  // Without the type argument TypeScript would widen the literal to `string`, and `mode` would no
  // longer be known as a `RunMode`.
  const [mode, setMode] = useState<RunMode>('sequential');
  return (
    <PageHeader title={title} subtitle="Last run 4 minutes ago" onTitleEdit={setTitle} onBack={() => {}}>
      <Button icon={<Plus size={16} />}>New plan</Button>
      <RunAllSplitButton label="Run all" mode={mode} onModeChange={setMode} onRun={() => {}} />
    </PageHeader>
  );
}

/**
 * Listed by hand, because a type leaves nothing to loop over at run time. The annotation refuses a
 * variant that does not exist but does not notice one that is left out, so a new variant has to be
 * added here to appear on the page.
 */
const VARIANTS: ButtonVariant[] = ['default', 'primary', 'ghost', 'danger'];
/**
 * `Buttons` goes through these twice, for buttons and for icon buttons. Each size is also the
 * React key, so none may stand here twice.
 */
const SIZES: ButtonSize[] = ['sm', 'default', 'lg'];

/**
 * Draws one row for each variant with the same five samples: plain, with an icon, loading,
 * disabled, and an icon alone. Four variants make 20 controls. The last row goes through the sizes
 * instead, in the default variant. There the icons have 14 pixels for `sm`, while the two larger
 * sizes share 16 in a button and 18 in an icon button. Both lists of that row use the size as key,
 * which does not clash, since React compares keys only within one array.
 */
function Buttons() {
  return (
    <Group name="Buttons">
      {VARIANTS.map(variant => (
        <Row key={variant}>
          <Button variant={variant}>Save plan</Button>
          <Button variant={variant} icon={<Play size={16} />}>
            Run
          </Button>
          <Button variant={variant} loading icon={<Play size={16} />}>
            Run
          </Button>
          <Button variant={variant} disabled>
            Disabled
          </Button>
          <IconButton variant={variant} label="Edit">
            <Pencil size={16} />
          </IconButton>
        </Row>
      ))}
      <Row>
        {SIZES.map(size => (
          <Button key={size} size={size} icon={<Bug size={size === 'sm' ? 14 : 16} />}>
            Issues
          </Button>
        ))}
        {SIZES.map(size => (
          <IconButton key={size} size={size} label="Search">
            <Search size={size === 'sm' ? 14 : 18} />
          </IconButton>
        ))}
      </Row>
      <Button>{LONG_NAME}</Button>
    </Group>
  );
}

/**
 * `Field` calls its child as a function and hands it props for the control. They are spread first,
 * so a prop written after them wins over one of the same name; keep that in mind when adding one.
 * The samples cover a hint, an error, a field with neither, and a disabled one.
 */
function Fields() {
  // Shared by the select in the columns and the compact one further down, so a choice in either
  // shows in both. The start value has to be one of the values in `MODELS`.
  const [model, setModel] = useState('quick');
  // The selects in the last row show the edges: nothing chosen although there are options, no
  // options at all, and a label far longer than its 200 pixels. These three have a fixed `value`
  // and no `onChange`, so nothing chosen in them is kept here.
  return (
    <Group name="Fields">
      <div className={styles.columns}>
        <Field label="Address" hint="Where the agents begin.">
          {field => <Input {...field} placeholder="https://shop.example" />}
        </Field>
        <Field label="Address" error="This address cannot be reached.">
          {field => <Input {...field} defaultValue="shop example" />}
        </Field>
        <Field label="Model">
          {field => <Select {...field} options={MODELS} value={model} onChange={setModel} testId="model" />}
        </Field>
        <Field label="Not available">{field => <Input {...field} disabled defaultValue="shop.test" />}</Field>
      </div>
      <Field label="What to test">
        {field => <TextArea {...field} placeholder="Buy two shirts and pay with a voucher" />}
      </Field>
      <Row>
        <Select ariaLabel="Model" options={MODELS} value={model} onChange={setModel} compact />
        <Select ariaLabel="Browser profile" options={MODELS} value={null} anchorEnd />
        <Select ariaLabel="Nothing to choose" options={[]} value={null} disabled />
        <Select
          ariaLabel="A long name"
          options={[{ value: 'long', label: LONG_NAME }]}
          value="long"
          style={{ width: 200 }}
        />
      </Row>
    </Group>
  );
}

/**
 * The live samples take their value from the state here and report changes back to it. The
 * disabled and the indeterminate ones have fixed values and empty handlers, so they keep the look
 * that they are there to show.
 */
function Choices() {
  // Drives two switches and two checkboxes: the first of each pair shows the value, the second its
  // opposite. The opposite ones report their own new state, so it is negated before it is stored.
  // While this is true, "Follow the agent" is off; turning it on reports true, stores false, and
  // so turns "Record videos" off.
  const [on, setOn] = useState(true);
  const [device, setDevice] = useState('desktop');
  // The same three values stand in `tabs` and on the `TabPanel` elements, and this has to be one
  // of them. Rename a value in both places. The counts differ on purpose between 12, zero and
  // none, as zero and a missing count are separate cases.
  const [tab, setTab] = useState('open');
  return (
    <Group name="Choices">
      <Row>
        <Switch label="Record videos" checked={on} onChange={setOn} />
        <Switch label="Follow the agent" checked={!on} onChange={next => setOn(!next)} />
        <Switch label="Disabled" checked disabled onChange={() => {}} />
      </Row>
      <Row>
        <Checkbox label="Chosen" checked={on} onChange={setOn} />
        <Checkbox label="Not chosen" checked={!on} onChange={next => setOn(!next)} />
        <Checkbox label="Some" checked={false} indeterminate onChange={() => {}} />
        <Checkbox label="Disabled" checked={false} disabled onChange={() => {}} />
      </Row>
      <RadioGroup
        ariaLabel="Device"
        value={device}
        onChange={setDevice}
        options={[
          { value: 'desktop', label: 'Desktop' },
          {
            value: 'phone',
            label: 'Phone, with a screen as wide as the one most people have in their pockets',
          },
          { value: 'tablet', label: 'Tablet', disabled: true },
        ]}
      />
      <Tabs
        ariaLabel="Issues"
        value={tab}
        onChange={setTab}
        tabs={[
          { value: 'open', label: 'Open', count: 12 },
          { value: 'resolved', label: 'Resolved', count: 0 },
          { value: 'all', label: 'All issues' },
        ]}
      >
        <TabPanel value="open">Twelve open issues.</TabPanel>
        <TabPanel value="resolved">None so far.</TabPanel>
        <TabPanel value="all">All of them.</TabPanel>
      </Tabs>
    </Group>
  );
}

/**
 * Popups come in two kinds here. The menu, the popover and the tooltip are wrapped around or given
 * their button, and need no state from this component. The menu at the pointer, the dialogs and
 * the toasts are opened by setting state in a click, and closed by a callback that sets it back.
 * The names of several of these buttons are used by the page test to find them, so a new label has
 * to be changed there, too.
 */
function Popups() {
  // Where the menu at the pointer opens, or undefined while there is none. A click at 300, 120
  // stores `{ x: 300, y: 120 }`, measured from the corner of the visible page, and both become
  // props of `PointMenu`. The check below looks at the object and not at the numbers, so a click
  // at 0, 0 opens the menu as well.
  const [point, setPoint] = useState<{ x: number; y: number }>();
  // One value for three dialogs, so at most one of them is open. Each `Modal` stays in the tree
  // and compares this value with its own word.
  const [dialog, setDialog] = useState<'remove' | 'long' | 'choice'>();
  // Kept outside the dialog, so the choice is still there when the dialog is opened again. It is
  // separate from the model in `Fields`.
  const [model, setModel] = useState('quick');
  // The button puts in the whole sample list instead of adding to it, so repeated clicks make no
  // duplicates and bring back toasts that were removed. Removing works on the latest list through
  // the function form, so two toasts that go at nearly the same time are both gone. `filter` makes
  // a new array and leaves `TOASTS` as it is.
  const [toasts, setToasts] = useState<readonly ToastView[]>([]);
  // Also what the buttons inside the dialogs call: "Remove" only closes the dialog, like "Cancel".
  const close = () => setDialog(undefined);
  return (
    <Group name="Popups">
      <Row>
        <Menu
          trigger={
            <IconButton label="More" variant="default">
              <Ellipsis size={16} />
            </IconButton>
          }
        >
          <MenuLabel>ada@example.com</MenuLabel>
          <MenuItem icon={<Pencil size={16} />}>Rename</MenuItem>
          <MenuItem disabled icon={<FolderOpen size={16} />}>
            Move to
          </MenuItem>
          <MenuItem danger icon={<Trash2 size={16} />}>
            Delete
          </MenuItem>
        </Menu>
        <Button onClick={({ clientX: x, clientY: y }) => setPoint({ x, y })}>Menu at the pointer</Button>
        {point && (
          <PointMenu {...point} onClose={() => setPoint(undefined)}>
            <MenuItem>Copy</MenuItem>
          </PointMenu>
        )}
        <Popover trigger={<Button>Popover</Button>} ariaLabel="Device">
          The agents see the page as a phone shows it.
        </Popover>
        <Tooltip text="Runs every plan of the list, one after the other, and stops at the first failure.">
          <Button>Tooltip</Button>
        </Tooltip>
        <Button onClick={() => setDialog('remove')}>Confirmation</Button>
        <Button onClick={() => setDialog('long')}>Long dialog</Button>
        <Button onClick={() => setDialog('choice')}>Dialog with a list</Button>
        <Button onClick={() => setToasts(TOASTS)}>Toasts</Button>
      </Row>
      <Modal open={dialog === 'remove'} onClose={close} title="Remove the key?">
        <p>Agents that use it stop at their next step. The key itself stays valid with its provider.</p>
        <ModalActions>
          <Button onClick={close}>Cancel</Button>
          <Button variant="danger" onClick={close}>
            Remove
          </Button>
        </ModalActions>
      </Modal>
      <Modal open={dialog === 'long'} onClose={close} showClose title={LONG_NAME} maxWidth={560}>
        <Markdown text={`${AGENT_TEXT}\n\n${AGENT_TEXT}`} />
        <ModalActions>
          <Button variant="primary" onClick={close}>
            Done
          </Button>
        </ModalActions>
      </Modal>
      <Modal open={dialog === 'choice'} onClose={close} showClose title="Choose a model">
        <Select ariaLabel="Model in the dialog" options={MODELS} value={model} onChange={setModel} />
      </Modal>
      <ToastList toasts={toasts} onRemove={id => setToasts(all => all.filter(toast => toast.id !== id))} />
    </Group>
  );
}

/**
 * The order here is the order on the page. As with the button variants, a tone that is left out
 * causes no type error.
 */
const TONES: NoticeTone[] = ['neutral', 'info', 'success', 'warning', 'danger'];

/**
 * Shows each box with ordinary text and some with the long name, which stands in a card and in a
 * setting as both title and description. The collapsible section comes in three forms: fixed,
 * collapsible, and collapsible but closed at first with a count of its items. The notices are made
 * from the tones, with the tone in the title, such as "A notice: warning". Their `onDismiss` is
 * empty, so nothing here takes a dismissed notice off the page.
 */
function Boxes() {
  return (
    <Group name="Boxes">
      <div className={styles.columns}>
        <Panel>A panel</Panel>
        <Panel variant="success">Everything is saved</Panel>
        <Panel variant="warning">The key ends tomorrow</Panel>
        <Panel variant="error">The key is not valid</Panel>
        <CardLink to="/shop">
          <strong>Web shop</strong>
          <div>shop.example</div>
        </CardLink>
        <CardLink to="/long">
          <strong>{LONG_NAME}</strong>
        </CardLink>
      </div>
      <CollapsibleSection label="Account">Signed in as Ada.</CollapsibleSection>
      <CollapsibleSection label="Keys" collapsible>
        Two keys.
      </CollapsibleSection>
      <CollapsibleSection label="Files" collapsible defaultExpanded={false} itemCount={3}>
        Three files.
      </CollapsibleSection>
      <Panel>
        <SettingRow mark="on" title="Google Gemini" description="API key configured">
          <Button size="sm">Change Key</Button>
          <Button size="sm" variant="ghost">
            Remove Key
          </Button>
        </SettingRow>
        <SettingRow mark="off" title={LONG_NAME} description={LONG_NAME}>
          <Button size="sm">Add Key</Button>
        </SettingRow>
      </Panel>
      {TONES.map(tone => (
        <Notice
          key={tone}
          tone={tone}
          title={`A notice: ${tone}`}
          actions={<Button size="sm">Re-run</Button>}
          onDismiss={() => {}}
        >
          The run ended before its last step, so two steps have no result.
        </Notice>
      ))}
    </Group>
  );
}

/**
 * A status pill gets its tone and its words separately, so the words decide nothing about the
 * colour: "cancelled" is simply given the neutral tone. The labels are drawn twice, first plain
 * and then in size `md` with a remove handler. That handler is empty, so the chips stay in
 * `LABELS` order. Their names are the keys and have to differ.
 */
function Marks() {
  return (
    <Group name="Marks">
      <Row>
        <Logo />
        <Logo variant="simple" />
        <Logo variant="badge" />
      </Row>
      <Row>
        <StatusPill tone="pass" label="passed" />
        <StatusPill tone="fail" label="failed" />
        <StatusPill tone="running" label="running" />
        <StatusPill tone="neutral" label="cancelled" />
      </Row>
      <Row>
        {LABELS.map(label => (
          <LabelChip key={label.name} label={label} />
        ))}
      </Row>
      <Row>
        {LABELS.map(label => (
          <LabelChip key={label.name} label={label} size="md" onRemove={() => {}} />
        ))}
      </Row>
    </Group>
  );
}

/**
 * Shows a list that can be reordered and a small chart row. The chart uses each count as its own
 * key, which works only because 3, 5 and 1 differ; two days with equal counts would need another
 * key. `ChartRow` hands out the `tabIndex`, and the rendered button has to pass it on for the row
 * to control which items the Tab key reaches.
 */
function Lists() {
  // The names are also the React keys. They must differ, and thanks to them a moved row keeps its
  // element instead of being drawn anew.
  const [names, setNames] = useState(['Guest checkout', 'Sign up with a new address', LONG_NAME]);
  // `to` is a place in the list after the row has been taken out. Moving A in A, B, C from 0 to 2
  // first leaves B, C and then gives B, C, A. `toSpliced` copies, so `names[from]` still reads the
  // old order and React gets a new array. The `!` relies on `from` being a place in the list.
  return (
    <Group name="Lists">
      <SortableList onMove={(from, to) => setNames(names.toSpliced(from, 1).toSpliced(to, 0, names[from]!))}>
        <RowList ariaLabel="Plans in an order of their own">
          {names.map(name => (
            <ListRow
              key={name}
              mark={<Bug size={14} />}
              title={name}
              to="/plan"
              facts={['7 steps', 'Updated today']}
              tools={
                <IconButton label="Delete">
                  <Trash2 size={16} />
                </IconButton>
              }
            />
          ))}
        </RowList>
      </SortableList>
      <ChartRow
        items={[3, 5, 1]}
        keyOf={count => count}
        ariaLabel="Runs of three days"
        renderItem={(count, tabIndex) => (
          <Button size="sm" tabIndex={tabIndex}>
            {count}
          </Button>
        )}
        renderTip={count => `${count} runs`}
      />
    </Group>
  );
}

/**
 * Goes from waiting to having nothing: spinners in three sizes, of which only the first has a
 * label, then placeholders, then the empty state. `aria-busy` on the panel tells assistive
 * technology that its content is still changing, which the grey shapes alone would not say.
 */
function Waiting() {
  return (
    <Group name="Waiting and empty">
      <Row>
        <Spinner size={14} label="Loading plans" />
        <Spinner size={20} />
        <Spinner size={32} />
      </Row>
      <Panel aria-busy>
        <Row>
          <Skeleton width={40} height={40} />
          <Skeleton width={160} />
        </Row>
        <SkeletonText />
      </Panel>
      <Panel>
        <EmptyState
          icon={<Bug size={28} strokeWidth={1.5} />}
          title="No issues yet"
          action={<Button variant="primary">Start a chat</Button>}
        >
          What agents find and you confirm is listed here.
        </EmptyState>
      </Panel>
    </Group>
  );
}
