// The functions that proxy auto-configuration scripts expect. dnsResolve and myIpAddress are native.

function isPlainHostName(host) {
  return !/[.:]/.test(host);
}

function dnsDomainIs(host, domain) {
  return host.toLowerCase().endsWith(domain.toLowerCase());
}

function localHostOrDomainIs(host, name) {
  return host === name || name.startsWith(host + ".");
}

function dnsDomainLevels(host) {
  return host.split(".").length - 1;
}

function isResolvable(host) {
  return dnsResolve(host) !== null;
}

function convert_addr(address) {
  return address.split(".").reduce((number, part) => number * 256 + (part & 255), 0) | 0;
}

function isInNet(host, network, mask) {
  const address = /^\d+\.\d+\.\d+\.\d+$/.test(host) ? host : dnsResolve(host);
  if (address === null) return false;
  const bits = convert_addr(mask);
  return (convert_addr(address) & bits) === (convert_addr(network) & bits);
}

function shExpMatch(text, pattern) {
  const expression = pattern
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replace(/\*/g, ".*")
    .replace(/\?/g, ".");
  return new RegExp(`^${expression}$`, "s").test(text);
}

function alert() {}

// Use `var`, because scripts may define functions with the same names.
var { weekdayRange, dateRange, timeRange } = (() => {
  const days = ["SUN", "MON", "TUE", "WED", "THU", "FRI", "SAT"];
  const months = ["JAN", "FEB", "MAR", "APR", "MAY", "JUN", "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"];

  // Returns the arguments without a final "GMT", and a function for the parts of the current time,
  // in UTC if there was a "GMT".
  function read(given) {
    const now = new Date();
    const gmt = given.at(-1) === "GMT";
    const part = (name) => now[`get${gmt ? "UTC" : ""}${name}`]();
    return [gmt ? given.slice(0, -1) : given, part];
  }

  // A range may wrap around, as from Friday to Monday.
  function isBetween(first, now, last) {
    return first <= last ? first <= now && now <= last : now >= first || now <= last;
  }

  return {
    weekdayRange(...given) {
      const [[first, last = first], part] = read(given);
      return isBetween(days.indexOf(first), part("Day"), days.indexOf(last));
    },

    dateRange(...given) {
      const [parts, part] = read(given);
      const kind = (value) => (typeof value === "string" ? "month" : value > 31 ? "year" : "day");
      const now = { year: part("FullYear"), month: part("Month"), day: part("Date") };
      const half = parts.length === 1 ? 1 : parts.length / 2;
      const kinds = parts.slice(0, half).map(kind);
      const number = (date) => (date.year ?? 0) * 10000 + (date.month ?? 0) * 100 + (date.day ?? 0);
      const date = (values) =>
        number(
          Object.fromEntries(
            values.map((value) => [kind(value), typeof value === "string" ? months.indexOf(value) : value]),
          ),
        );
      const present = number(Object.fromEntries(kinds.map((name) => [name, now[name]])));
      return isBetween(date(parts.slice(0, half)), present, date(parts.slice(-half)));
    },

    timeRange(...given) {
      const [parts, part] = read(given);
      const half = parts.length === 1 ? 1 : parts.length / 2;
      const seconds = ([hour, minute = 0, second = 0]) => hour * 3600 + minute * 60 + second;
      // A range includes the whole of its last hour or minute.
      const rest = [3599, 59, 0][half - 1];
      const now = seconds([part("Hours"), part("Minutes"), part("Seconds")]);
      return isBetween(seconds(parts.slice(0, half)), now, seconds(parts.slice(-half)) + rest);
    },
  };
})();
