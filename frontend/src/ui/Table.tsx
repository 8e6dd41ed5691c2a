import { type ReactNode, useState } from "react";
import { classes } from "./classes";
import { NearEnd } from "./NearEnd";

interface Column<Row> {
  title: string;
  cell: (row: Row) => ReactNode;
  /** The column holds numbers: aligned right, with digits of the same width. */
  number?: boolean;
}

interface Props<Row> {
  label: string;
  columns: Column<Row>[];
  rows: readonly Row[];
  rowKey: (row: Row) => string;
}

/** How many rows are rendered at first, and how many are added when the user comes near the end. */
const perPart = 50;

export function Table<Row>({ label, columns, rows, rowKey }: Props<Row>) {
  const [shown, setShown] = useState(perPart);
  const side = (column: Column<Row>) =>
    column.number ? "text-right whitespace-nowrap tabular-nums" : "text-left wrap-anywhere";
  return (
    <div className="-mx-5 overflow-x-auto">
      <table aria-label={label} className="w-full">
        <thead>
          <tr className="border-b border-line text-sm text-ink-faint">
            {columns.map((column) => (
              <th
                key={column.title}
                className={classes(
                  "px-1.5 py-2 font-normal whitespace-nowrap first:pl-5 last:pr-5 min-[900px]:px-2.5",
                  side(column),
                )}
              >
                {column.title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, shown).map((row) => (
            <tr key={rowKey(row)} className="border-b border-line last:border-0">
              {columns.map((column) => (
                <td
                  key={column.title}
                  className={classes("px-1.5 py-2.5 first:pl-5 last:pr-5 min-[900px]:px-2.5", side(column))}
                >
                  {column.cell(row)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {shown < rows.length && (
        <NearEnd key={shown} distance={1000} onReach={() => setShown(shown + perPart)} />
      )}
    </div>
  );
}
