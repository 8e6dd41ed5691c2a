import { expect, test } from "vitest";
import { type InvoiceTitle, normalised, wrongFields } from "./invoices";

const special: InvoiceTitle = {
  kind: "company",
  invoiceType: "special",
  name: " 云杉软件 ",
  taxNo: "91330100MA2B1C2D3E",
  email: "",
  address: "杭州市文三路",
  phone: "0571-8800 (12)",
  bankName: "招商银行",
  bankAccount: "5719 0000-0000 0000",
};

test.each<[string, Partial<InvoiceTitle>, (keyof InvoiceTitle)[]]>([
  ["an account number with blanks and hyphens", {}, []],
  ["blanks for a name", { name: "  " }, ["name"]],
  ["a short tax number", { taxNo: "91330100MA2B1C" }, ["taxNo"]],
  ["a person, whatever else was typed", { kind: "personal", taxNo: "1", bankName: "" }, []],
  ["a general invoice without a bank", { invoiceType: "general", bankName: "", address: "" }, []],
  [
    "a special invoice without its details",
    { address: "", phone: "", bankName: "", bankAccount: "1234567" },
    ["address", "phone", "bankName", "bankAccount"],
  ],
])("%s", (_, change, wrong) => {
  expect(wrongFields(normalised({ ...special, ...change }))).toEqual(wrong);
});

test("what doesn't belong on an invoice is not sent", () => {
  const { taxNo, address, bankAccount, invoiceType } = normalised({ ...special, kind: "personal" });
  expect([taxNo, address, bankAccount, invoiceType]).toEqual(["", "", "", "general"]);
});
