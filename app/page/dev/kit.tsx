/** All components in their states, in both languages side by side. Served in development only. */
import '../styles.css';
import {
  Bell,
  CandlestickChart,
  ChartLine,
  Ellipsis,
  Flag,
  LogOut,
  Plus,
  RefreshCw,
  Wallet,
} from 'lucide-react';
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { LogoMark, Wordmark } from '../foundation/brand/logo';
import { formatSignedPercent } from '../foundation/format';
import {
  Badge,
  Button,
  Dialog,
  EmptyState,
  IconButton,
  Menu,
  Money,
  NumberField,
  Panel,
  SelectField,
  Spinner,
  StatusDot,
  Switch,
  Table,
  Tabs,
  TextField,
  Toast,
  ToastStack,
} from '../foundation/ui';
import { kitTexts, type KitTexts } from './kit-texts';

/**
 * Shared by both language columns, so it must not be changed in place. The symbols serve as row
 * keys and have to stay unique. Between them the rows have a fractional size, a rise, a fall and
 * an exact zero, which reach both branches of the change cell's colour.
 */
const positions = [
  { symbol: 'AAPL', size: 100, last: 184.5, change: 1.24, profit: 412.75 },
  { symbol: 'BRK-B', size: 12, last: 471.08, change: -0.36, profit: -58.2 },
  { symbol: 'BTC-USD', size: 0.25, last: 64210.4, change: 3.18, profit: 1204.5 },
  { symbol: 'NVDA', size: 1500, last: 121.11, change: 0, profit: 0 },
];

/**
 * Shows the button tones, sizes, busy and disabled states, and a menu with a disabled entry. Only
 * the chart type pair reacts; the menu's entries have empty handlers. The menu button spreads the
 * opener's props first, so its own label and tone win over any of the same name.
 */
function Buttons({ texts }: { texts: KitTexts }) {
  // One value for both toggles means exactly one is pressed. Pressing the active one sets the same
  // value again, so it can't be switched off.
  const [chartType, setChartType] = useState('candle');
  return (
    <Panel title={texts.buttons}>
      <div className="flex flex-wrap items-center gap-2">
        <Button tone="primary">{texts.buy}</Button>
        <Button tone="danger">{texts.sell}</Button>
        <Button>{texts.save}</Button>
        <Button tone="quiet">{texts.later}</Button>
        <Button disabled>{texts.cancel}</Button>
        <Button tone="primary" busy>
          {texts.sending}
        </Button>
      </div>
      <div className="mt-3 flex flex-wrap items-center gap-2">
        <Button size="small" icon={<Plus size={12} />}>
          {texts.newOrder}
        </Button>
        <Button size="large" icon={<RefreshCw size={16} />}>
          {texts.refresh}
        </Button>
        <div role="group" aria-label={texts.chartType} className="flex gap-1">
          <IconButton
            label={texts.candle}
            aria-pressed={chartType === 'candle'}
            onClick={() => setChartType('candle')}
          >
            <CandlestickChart size={16} />
          </IconButton>
          <IconButton
            label={texts.line}
            aria-pressed={chartType === 'line'}
            onClick={() => setChartType('line')}
          >
            <ChartLine size={16} />
          </IconButton>
        </div>
        <Menu
          label={texts.account}
          opener={(opener) => (
            <IconButton {...opener} label={texts.more} tone="plain">
              <Ellipsis size={16} />
            </IconButton>
          )}
          header={
            <>
              <div className="text-xs text-soft">
                <span className="lang-text">{texts.signedIn}</span>
              </div>
              <div className="font-medium">Dana Levi</div>
            </>
          }
          items={[
            { label: texts.report, icon: <Flag size={14} />, onSelect: () => {} },
            { label: texts.save, disabled: true, onSelect: () => {} },
            { label: texts.signOut, icon: <LogOut size={14} />, onSelect: () => {} },
          ]}
        />
      </div>
    </Panel>
  );
}

/**
 * Shows badges beside status dots and a spinner. The list uses each tone as its key, so a tone can
 * appear there only once. Only the first dot is live.
 */
function States({ texts }: { texts: KitTexts }) {
  // Without the constant assertion on the list, tone, label and live would each widen to string or
  // boolean, and tone would no longer fit StatusDot.
  return (
    <Panel title={texts.badges}>
      <div className="flex flex-wrap items-center gap-2">
        <Badge tone="gain">66.7%</Badge>
        <Badge tone="loss">{texts.sell}</Badge>
        <Badge tone="warn">MKT</Badge>
        <Badge tone="info">1m</Badge>
        <Badge tone="violet">{texts.positionsNote}</Badge>
        <Badge>{texts.later}</Badge>
      </div>
      <ul className="mt-4 grid grid-cols-2 gap-x-6 gap-y-2.5">
        {(
          [
            ['accent', texts.connected, true],
            ['caution', texts.realMoney, false],
            ['info', texts.delayed, false],
            ['loss', texts.offline, false],
            ['closed', texts.closed, false],
          ] as const
        ).map(([tone, label, live]) => (
          <li key={tone} className="flex items-center gap-3">
            <StatusDot tone={tone} live={live} />
            <span className="lang-text">{label}</span>
          </li>
        ))}
        <li>
          <Spinner label={texts.loading} />
        </li>
      </ul>
    </Panel>
  );
}

/**
 * Each field is controlled by its own state. The component is mounted once per language, so typing
 * in one column leaves the other alone.
 */
function Fields({ texts }: { texts: KitTexts }) {
  const [symbol, setSymbol] = useState('AAPL');
  // The text is only the initial value. Passing other texts later would change the labels but not
  // this note.
  const [note, setNote] = useState(texts.noteValue);
  // Quantities and prices are kept as text, so a half-typed number isn't rewritten while the user
  // types.
  const [quantity, setQuantity] = useState('100');
  // Starting at 0 shows the error state at once, because the field requires a price above 0.
  // Typing 0.01 clears it; an empty field counts as 0, and text that is no number becomes NaN, so
  // both bring it back. The field's own minimum of 0 doesn't cover this, since it admits 0 itself.
  const [price, setPrice] = useState('0');
  // Must equal the value of one of the options below.
  const [broker, setBroker] = useState('ib');
  // One switch starts on and the other off, so both looks are visible without a click.
  const [takeProfit, setTakeProfit] = useState(true);
  const [stopLoss, setStopLoss] = useState(false);
  return (
    <Panel title={texts.fields}>
      <div className="grid grid-cols-2 gap-x-4 gap-y-3">
        <TextField label={texts.symbol} value={symbol} onChange={setSymbol} />
        <SelectField
          label={texts.broker}
          value={broker}
          onChange={setBroker}
          options={[
            { value: 'ib', label: 'Interactive Brokers' },
            { value: 'alpaca', label: 'Alpaca' },
            { value: 'simulation', label: texts.simulation },
          ]}
        />
        <NumberField
          label={texts.quantity}
          hint={texts.quantityHint}
          min={1}
          value={quantity}
          onChange={setQuantity}
        />
        <NumberField
          label={texts.limitPrice}
          error={Number(price) > 0 ? null : texts.priceError}
          min={0}
          step={0.01}
          value={price}
          onChange={setPrice}
        />
        <TextField className="col-span-2" label={texts.note} value={note} onChange={setNote} />
        <Switch label={texts.takeProfit} checked={takeProfit} onChange={setTakeProfit} />
        <Switch label={texts.stopLoss} checked={stopLoss} onChange={setStopLoss} />
        <TextField disabled label={texts.account} value="DU1234567" onChange={() => {}} />
      </div>
    </Panel>
  );
}

/**
 * Shows a table with a selected row, columns of figures and an action in the panel's header. The
 * rows are a fixed list that is never empty, so null is enough for the empty content.
 */
function Positions({ texts }: { texts: KitTexts }) {
  // Holds a row key, so the initial value has to be one of the symbols above. Clicking only ever
  // sets a symbol; choosing the selected row again keeps it selected.
  const [selected, setSelected] = useState<string | null>('AAPL');
  return (
    <Panel
      flush
      title={texts.positions}
      note={texts.positionsNote}
      actions={
        <IconButton size="small" label={texts.refresh}>
          <RefreshCw size={13} />
        </IconButton>
      }
    >
      <Table
        label={texts.positions}
        rows={positions}
        rowKey={(row) => row.symbol}
        selectedKey={selected}
        onSelect={(row) => setSelected(row.symbol)}
        empty={null}
        columns={[
          {
            key: 'symbol',
            title: texts.symbol,
            cell: (row) => <span className="figure font-semibold">{row.symbol}</span>,
          },
          { key: 'size', title: texts.size, figures: true, cell: (row) => row.size },
          {
            key: 'last',
            title: texts.last,
            figures: true,
            cell: (row) => <Money value={row.last} />,
          },
          {
            key: 'change',
            title: texts.change,
            figures: true,
            // Only a change below zero is a loss: -0.36 gets the loss colour, while the 0 of the
            // last row gets the gain colour.
            cell: (row) => (
              <span className={row.change < 0 ? 'text-loss' : 'text-gain'}>
                {formatSignedPercent(row.change)}
              </span>
            ),
          },
          {
            key: 'profit',
            title: texts.profit,
            figures: true,
            // Here Money picks the colour from the value itself, unlike the change cell, which
            // sets a class by hand.
            cell: (row) => <Money value={row.profit} form="signed" coloured />,
          },
        ]}
      />
    </Panel>
  );
}

/**
 * Puts the forms of Money next to each other: plain, signed, compact, coloured and a null amount.
 * 1111.11 and 8888.88 have the same number of digits, so they come out equally wide only if the
 * font's figures are tabular.
 */
function Figures({ texts }: { texts: KitTexts }) {
  return (
    <Panel title={texts.figures}>
      <p className="lang-text text-sm text-muted">{texts.netProfit}</p>
      <Money value={12480.5} form="signed" coloured className="text-3xl font-semibold" />
      <dl className="mt-3 flex gap-6">
        <Money value={-12.5} />
        <Money value={-1250} form="compact" coloured />
        <Money value={null} />
        <Money value={1111.11} />
        <Money value={8888.88} />
      </dl>
    </Panel>
  );
}

/**
 * Shows tabs inside a bare card. The content of all three is created on each render, whichever is
 * selected, and handed to Tabs.
 */
function Side({ texts }: { texts: KitTexts }) {
  // The union has to match the ids given to Tabs, because setTab is passed directly as its
  // selection handler.
  const [tab, setTab] = useState<'copilot' | 'snapshot' | 'orders'>('copilot');
  // A plain function that returns an element, not a component, so it is called and must not use
  // hooks.
  const paragraph = (text: string) => <p className="lang-text p-4 text-soft">{text}</p>;
  return (
    <section className="rounded-md border border-line bg-card">
      <Tabs
        label={texts.tabs}
        selected={tab}
        onSelect={setTab}
        tabs={[
          { id: 'copilot', label: texts.copilot, content: paragraph(texts.copilotText) },
          { id: 'snapshot', label: texts.snapshot, content: paragraph(texts.snapshotText) },
          { id: 'orders', label: texts.orders, content: paragraph(texts.ordersText) },
        ]}
      />
    </section>
  );
}

/**
 * Shows the parts that open above the page, next to an empty state. Two flags control them
 * independently, so a toast and a dialog can be open together.
 */
function Floating({ texts }: { texts: KitTexts }) {
  // The dialog is mounted only while this is true, so closing it discards whatever state it held.
  const [dialogOpen, setDialogOpen] = useState(false);
  // The stack stays mounted and only the toast inside it comes and goes. Pressing the button again
  // while it is open changes nothing, so a column never has more than one.
  const [toastOpen, setToastOpen] = useState(false);
  // Shared by the dialog's own closing and both footer buttons, so the dangerous-looking one does
  // no more than close it.
  const close = () => setDialogOpen(false);
  return (
    <Panel
      title={texts.toasts}
      actions={
        <>
          <Button size="small" onClick={() => setDialogOpen(true)}>
            {texts.openDialog}
          </Button>
          <Button size="small" icon={<Bell size={12} />} onClick={() => setToastOpen(true)}>
            {texts.showToast}
          </Button>
        </>
      }
    >
      <EmptyState
        icon={<Wallet size={18} />}
        title={texts.noPositions}
        action={<Button size="small">{texts.newOrder}</Button>}
      >
        {texts.noPositionsHint}
      </EmptyState>
      {dialogOpen && (
        <Dialog
          title={texts.dialogTitle}
          closeLabel={texts.close}
          onClose={close}
          width="small"
          footer={
            <>
              <Button tone="quiet" onClick={close}>
                {texts.keep}
              </Button>
              <Button tone="danger" onClick={close}>
                {texts.cancelAll}
              </Button>
            </>
          }
        >
          <p className="lang-text text-soft">{texts.dialogText}</p>
        </Dialog>
      )}
      <ToastStack label={texts.toasts}>
        {toastOpen && (
          <Toast
            tone="gain"
            title={texts.toastTitle}
            dismissLabel={texts.close}
            onDismiss={() => setToastOpen(false)}
          />
        )}
      </ToastStack>
    </Panel>
  );
}

/**
 * Renders every section twice, once per language, with separate state in each column. Language and
 * direction are set on the column's wrapper, so the sections inherit them and receive only their
 * texts. A new section has to be added once here to appear in both.
 */
function Kit() {
  return (
    <div className="mx-auto max-w-[1440px] p-6">
      <div className="mb-6 flex items-center gap-3">
        <LogoMark size={36} />
        <Wordmark className="text-2xl" />
      </div>
      <div className="grid grid-cols-2 gap-8">
        {(['en', 'he'] as const).map((language) => {
          // Each language in the list needs its own entry in kitTexts. Hebrew also turns the
          // column right to left and sets a font; for English the font is left undefined, so the
          // page's own is inherited.
          const texts = kitTexts[language];
          return (
            <div
              key={language}
              lang={language}
              dir={language === 'he' ? 'rtl' : 'ltr'}
              className="flex min-w-0 flex-col gap-4"
              style={{
                fontFamily:
                  language === 'he' ? "'Noto Sans Hebrew', 'Geist', sans-serif" : undefined,
              }}
            >
              <Positions texts={texts} />
              <Buttons texts={texts} />
              <Fields texts={texts} />
              <States texts={texts} />
              <Figures texts={texts} />
              <Side texts={texts} />
              <Floating texts={texts} />
            </div>
          );
        })}
      </div>
    </div>
  );
}

const root = document.getElementById('root');
// createRoot throws when given null, so a page without the element renders nothing instead.
if (root) {
  // In development StrictMode renders components twice and runs their effects an extra time, which
  // brings out impure renders and missing cleanup in the components shown.
  createRoot(root).render(
    <StrictMode>
      <Kit />
    </StrictMode>,
  );
}
