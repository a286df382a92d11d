// A box for a circuit board, with a lid that slides on

// Inner width
width = 60; // [30:120]
// Inner depth
depth = 40; // [20:100]
// Inner height
height = 22; // [10:60]
wall = 2; // [1:0.5:4]

/* [Lid] */
label = "Qiv"; // 12
shown = "open"; // [open:Beside the box, closed:On the box]

/* [Hidden] */
corner = 4;
gap = 0.25;
$fn = 48;

box();
translate(shown == "open" ? [0, depth + 4 * wall + 8, 0] : [0, 0, height + wall]) lid();

module box() color("SteelBlue") difference() {
  plate(height + wall, 0);
  translate([0, 0, wall]) plate(height + 1, -wall);
  vents();
}

module lid() color("Gold") difference() {
  union() {
    plate(wall, 0);
    if (shown == "open") translate([0, 0, wall]) rim();
    else translate([0, 0, -wall]) rim();
  }
  if (shown == "closed") translate([0, 0, wall - 0.6]) engraving();
  else translate([0, 0, 0.6]) mirror([0, 0, 1]) engraving();
}

module rim() difference() {
  plate(wall, -wall - gap);
  translate([0, 0, -1]) plate(wall + 2, -2 * wall - gap);
}

module engraving() linear_extrude(1) text(label, size = depth / 4, halign = "center", valign = "center");

module vents() for (x = [-width / 2 + 8 : 6 : width / 2 - 8])
  translate([x, 0, height / 2]) hull() for (z = [-1, 1])
    translate([0, 0, z * height / 5]) rotate([90, 0, 0]) cylinder(d = 2.5, h = depth * 2, center = true);

// A plate with round corners, grown by `by` on each side
module plate(thickness, by) linear_extrude(thickness) offset(corner + by)
  square([width + 2 * wall - 2 * corner, depth + 2 * wall - 2 * corner], center = true);
